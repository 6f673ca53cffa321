import static kavori.KavoriZelvan3.*;

import java.io.File;
import java.lang.reflect.Array;
import java.lang.reflect.Method;
import java.nio.ByteBuffer;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.function.Consumer;
import kavori.KavoriZelvan3;

/** Arguments that would make a native crash are refused, and leave no exception behind. */
public class ArgumentsTest extends Test {
    private static final int WIDTH = Panorama.WIDTH, HEIGHT = Panorama.HEIGHT;

    /** A good value of an argument, and bad ones. */
    private record Choice(Object good, Object... bad) {}

    /** Calls a native with each bad value among the good ones, and at last with the good ones alone. */
    private static void tryOut(int refusal, int success, String name, Object... arguments) throws Exception {
        Method method = Arrays.stream(KavoriZelvan3.class.getMethods())
                .filter(m -> m.getName().equals(name)).findAny().get();
        Object[] good = Arrays.stream(arguments).map(a -> a instanceof Choice c ? c.good : a).toArray();
        int files = new File(file("")).list().length;
        for (int i = 0; i < arguments.length; ++i) {
            if (!(arguments[i] instanceof Choice choice)) continue;
            for (Object bad : choice.bad) {
                Object[] values = good.clone();
                values[i] = bad;
                check(method.invoke(null, values).equals(refusal),
                        name + " takes " + bad + " as argument " + i);
            }
        }
        equal(files, new File(file("")).list().length);
        check(method.invoke(null, good).equals(success), name + " refuses good arguments");
    }

    private static void tryOut(String name, Object... arguments) throws Exception {
        tryOut(ERROR_ARGUMENT, OK, name, arguments);
    }

    private static Choice address(long good) {
        return new Choice(good, 0L);
    }

    private static Choice size(int good) {
        return new Choice(good, 0, -1, Integer.MIN_VALUE);
    }

    /** The largest that the buffers hold. */
    private static Choice side(int good) {
        return new Choice(good, 0, -1, good + 2, Integer.MAX_VALUE);
    }

    private static Choice stride(int good, int rowBytes) {
        return new Choice(good, good + 1, rowBytes - 1, 0, -good, Integer.MAX_VALUE);
    }

    private static Choice text(String good) {
        return new Choice(good, null, good + "\0");
    }

    private static Choice array(Class<?> type, int length) {
        return new Choice(Array.newInstance(type, length), null, Array.newInstance(type, length - 1));
    }

    private static Choice buffer(ByteBuffer good) {
        return new Choice(good, null, ByteBuffer.allocate(good.capacity()),
                good.slice(0, good.capacity() - 1));
    }

    private static Choice bitmap() {
        List<Consumer<Bitmap>> faults = List.of(b -> b.stride = 2 * b.width, b -> b.stride = -b.stride,
                b -> b.width = -1, b -> b.width = 1 << 30, b -> b.height = 0, b -> ++b.height,
                b -> b.pixels = null, b -> b.pixels = ByteBuffer.allocate(1000));
        List<Object> bad = new ArrayList<>(Arrays.asList(null, "no bitmap"));
        for (Consumer<Bitmap> fault : faults) {
            Bitmap bitmap = new Bitmap(8, 6, 0);
            fault.accept(bitmap);
            bad.add(bitmap);
        }
        return new Choice(new Bitmap(8, 6, 0), bad.toArray());
    }

    public void theAddressZeroIsNoCapture() throws Exception {
        int count = 0;
        for (Method method : KavoriZelvan3.class.getDeclaredMethods()) {
            Class<?>[] types = method.getParameterTypes();
            if (types.length == 0 || types[0] != long.class) continue;
            Object[] zeros = Arrays.stream(types).map(t -> Array.get(Array.newInstance(t, 1), 0)).toArray();
            Object result = method.invoke(null, zeros);
            check(result == null || result.equals(ERROR_ARGUMENT), method.getName());
            ++count;
        }
        check(count > 0, "no native takes an address");
    }

    public void ofACapture() throws Exception {
        try (Panorama p = new Panorama(); Panorama noFormat = new Panorama();
                Panorama noSize = new Panorama()) {
            noFormat.param.output_format = null;
            noSize.param.input_height = -HEIGHT;
            Choice obj = address(p.obj);
            tryOut("nativeInitialize", obj,
                    new Choice(p.param, null, "no fields", noFormat.param, noSize.param), address(p.out));
            tryOut("nativeSetImageFormat", obj, text(p.param.input_format));
            tryOut("nativeStart", obj, size(WIDTH), size(HEIGHT));

            GyroscopeEvent event = new GyroscopeEvent(), none = new GyroscopeEvent(),
                    two = new GyroscopeEvent();
            none.mValues = null;
            two.mValues = new double[2];
            tryOut("nativeSetGyroscopeData", obj, new Choice(new Object[] {event}, null,
                    new Object[] {event, null}, new Object[] {"no fields"}, new Object[] {none},
                    new Object[] {two}));
            tryOut("nativeSetRotationVector", obj, array(double.class, 3));
            tryOut("nativeAttach", obj, array(byte.class, WIDTH * HEIGHT * 3 / 2));
            tryOut("nativeSetPreviewImage", obj, size(8), size(6));
            status(ERROR_MEMORY, nativeSetPreviewImage(p.obj, Integer.MAX_VALUE, Integer.MAX_VALUE));
            tryOut("nativeUpdatePreviewImage", obj, bitmap());
            tryOut("nativeGetDirection", obj, array(int.class, 1));
            tryOut("nativeGetOutputSize", obj, array(int.class, 2));
            tryOut("nativeGetImage", obj, new Choice(new byte[0], (Object) null));
        }
    }

    public void ofCameraFrames() throws Exception {
        try (Panorama p = new Panorama()) {
            p.param.input_format = YUV420_PLANAR;
            PaintedCamera.Image image = p.initialize().start().shoot(0);
            Choice y = buffer(image.y()), u = buffer(image.u()), v = buffer(image.v());
            Choice luma = stride(image.lumaStride(), WIDTH), chroma = stride(image.chromaStride(), WIDTH / 2);
            tryOut("nativeAttachYuv", p.obj, y, u, v, luma, chroma, chroma, 0, 0, 0,
                    new Choice(file("attached"), file("a\0")), new Choice(new double[2], new double[1]));
            tryOut("nativeSaveYuv", p.obj, y, u, v, luma, chroma, chroma, 0, 0, 0, text(file("saved")));
            tryOut("nativeGetGain", y, null, null, luma, 0, 0, 0, 0, 0, text(YUV420_PLANAR), side(WIDTH),
                    side(HEIGHT), array(double.class, 1));

            // The engine would read pairs from the plane of U.
            p.param.input_format = p.param.output_format;
            p.initialize().start();
            ok(nativeSetImageFormat(p.obj, YUV420_PLANAR));
            ByteBuffer tooShort = ByteBuffer.allocateDirect(WIDTH * HEIGHT / 2 - 1);
            status(ERROR_ARGUMENT, nativeAttachYuv(p.obj, image.y(), tooShort, image.v(), image.lumaStride(),
                    WIDTH, image.chromaStride(), 0, 0, 0, null, null));
        }
    }

    /** V's buffer lacks the last byte of the pairs, which only a buffer that begins a byte later can hold. */
    public void ofInterleavedChroma() throws Exception {
        try (Panorama p = new Panorama().initialize().start()) {
            PaintedCamera.Image image = p.shoot(0);
            Choice y = buffer(image.y()), stride = stride(image.lumaStride(), WIDTH);
            Choice u = new Choice(image.u(), null, image.v(), direct(bytesOf(image.u())),
                    image.u().slice(0, image.u().capacity() - 1));
            Choice v = new Choice(image.v(), null, image.u());
            tryOut("nativeAttachYuv", p.obj, y, u, v, stride, 0, stride, 0, 0, 0, null, null);
            tryOut("nativeSaveYuv", p.obj, y, u, v, stride, 0, stride, 0, 0, 0, file("saved"));

            int bytes = WIDTH * HEIGHT * 3 / 2;
            tryOut(0, bytes, "nativeRenderByteBuffer", buffer(ByteBuffer.allocateDirect(bytes)), y,
                    buffer(image.u()), buffer(image.v()), stride,
                    new Choice(image.chromaStride(), image.chromaStride() + 1), 0, 0, 0, 0,
                    text(YVU420_SEMIPLANAR), side(WIDTH), side(HEIGHT));
            tryOut("nativeYuv2Bitmap8888", array(byte.class, 5 * 3 + 6 * 2), side(5), side(3), bitmap(), 90,
                    0);
        }
    }

    public void ofSaving() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            Choice date = text(Panorama.FIRST_DATE), info = new Choice(p.info, null, p.param);
            tryOut("nativeGetClippingRect", p.obj, array(int.class, 4));
            tryOut("nativeGetOutputImage", p.obj, array(byte.class, 8 * 4 * 3 / 2), 0, 0, 8, 4);
            tryOut("nativePreparePanorama360", p.obj, 0L, date, date, false, info);
            tryOut("nativeSavePanorama360", p.obj, 0L, new Choice(file("now"), file("a\0")), NO_DESCRIPTOR,
                    date, date, false, info, false, false);
            tryOut("nativeSaveLog", p.obj, text(file("log")), null);
        }
    }
}
