import static kavori.KavoriZelvan3.*;

import java.io.File;
import java.nio.ByteBuffer;
import java.util.Arrays;
import java.util.function.IntBinaryOperator;

/** The gain, packed frames, and the files that help to find faults. */
public class DiagnosticsTest extends Test {
    private static double gainOf(int width, int height, IntBinaryOperator luma) {
        int stride = width + 7;
        byte[] plane = new byte[stride * (height - 1) + width];
        for (int i = 0; i < plane.length; ++i) plane[i] = (byte) luma.applyAsInt(i % stride, i / stride);
        double[] gain = new double[1];
        ok(nativeGetGain(direct(plane), null, null, stride, 0, 0, 0, 0, 0, YUV420_PLANAR, width, height,
                gain));
        return gain[0];
    }

    public void theGainBringsTheMiddleOfTheFrameToMiddleGrey() {
        equal(16.0, gainOf(64, 48, (x, y) -> 0));
        equal(54 / 255.5, gainOf(64, 48, (x, y) -> 255));
        equal(54 / 55.5, gainOf(400, 300, (x, y) -> x >= 80 && x < 320 && y >= 60 && y < 240 ? 128 : 0));
        // A third of the window is black: the median lies a quarter of the way into grey's bin.
        equal(54 / 55.25, gainOf(50, 50, (x, y) -> x < 20 ? 0 : 128));
        equal(1.0, gainOf(1, 1, (x, y) -> 0));

        double[] gain = {0};
        status(ERROR_UNSUPPORTED, nativeGetGain(null, null, null, 8, 0, 0, 0, 0, 0, "RGBA8888", 8, 8, gain));
        equal(1.0, gain[0]);
    }

    private static int render(ByteBuffer out, PaintedCamera.Image image, String format, int height) {
        return nativeRenderByteBuffer(out, image.y(), image.u(), image.v(), image.lumaStride(),
                image.chromaStride(), 0, 0, 0, 0, format, Panorama.WIDTH, height);
    }

    public void packedFramesHaveUFirst() {
        byte[] expected = Panorama.packed(Panorama.CAMERA.shoot(0, 0, YUV420_SEMIPLANAR), YUV420_SEMIPLANAR);
        String[][] cameraAndCall = {{YUV420_SEMIPLANAR, YUV420_SEMIPLANAR},
                {YVU420_SEMIPLANAR, YVU420_SEMIPLANAR}, {YUV420_SEMIPLANAR, YVU420_SEMIPLANAR}};
        for (String[] formats : cameraAndCall) {
            ByteBuffer out = ByteBuffer.allocateDirect(expected.length);
            PaintedCamera.Image image = Panorama.CAMERA.shoot(0, 0, formats[0]);
            equal(expected.length, render(out, image, formats[1], Panorama.HEIGHT));
            equal(expected, bytesOf(out));
        }

        // The last byte of the pairs is not there: nothing is written.
        ByteBuffer out = ByteBuffer.allocateDirect(expected.length);
        PaintedCamera.Image vFirst = Panorama.CAMERA.shoot(0, 0, YVU420_SEMIPLANAR);
        equal(0, render(out, vFirst, YUV420_SEMIPLANAR, Panorama.HEIGHT));
        equal(new byte[expected.length], bytesOf(out));

        equal(0, render(out, vFirst, YUV420_PLANAR, Panorama.HEIGHT));
        Arrays.fill(expected, Panorama.WIDTH * Panorama.HEIGHT, expected.length, (byte) 0);
        equal(expected, bytesOf(out));
    }

    /** Three rows of two pixels, which are promised nine bytes and have ten. */
    public void packingStopsWhereTheRoomEnds() {
        record Case(String format, int stride, byte[] pairs, int room, byte[] expected) {}
        byte[] padded = {11, 12, 0, 0, 13, 14}, packed = {11, 12, 13, 14};
        Case[] cases = {
                new Case(YUV420_SEMIPLANAR, 4, padded, 9, new byte[] {11, 12, 13, 0, 0}),
                new Case(YUV420_SEMIPLANAR, 4, padded, 11, new byte[] {11, 12, 13, 14, 0}),
                new Case(YUV420_SEMIPLANAR, 2, packed, 11, new byte[] {11, 12, 13, 0, 0}),
                new Case(YVU420_SEMIPLANAR, 4, padded, 9, new byte[] {11, 12, 13, 0, 0}),
                new Case(YVU420_SEMIPLANAR, 0, packed, 11, new byte[] {11, 12, 13, 14, 0})};
        for (Case c : cases) {
            ByteBuffer out = ByteBuffer.allocateDirect(11), pairs = direct(c.pairs);
            int length = c.pairs.length - 1;
            equal(9, nativeRenderByteBuffer(out.slice(0, c.room), direct(new byte[6]), pairs.slice(0, length),
                    pairs.slice(1, length), 2, c.stride, 0, 0, 0, 0, c.format, 2, 3));
            equal(c.expected, Arrays.copyOfRange(bytesOf(out), 6, 11));
        }
    }

    private static int saveYuv(Panorama p, PaintedCamera.Image image, String path) {
        return nativeSaveYuv(p.obj, image.y(), image.u(), image.v(), image.lumaStride(), image.chromaStride(),
                image.chromaStride(), 0, 0, 0, path);
    }

    public void rawFilesHaveNoPadding() throws Exception {
        for (String format : new String[] {YUV420_SEMIPLANAR, YVU420_SEMIPLANAR, YUV420_PLANAR}) {
            try (Panorama p = new Panorama()) {
                p.param.input_format = format;
                if (!format.equals(YUV420_PLANAR)) p.param.output_format = format;
                PaintedCamera.Image image = p.initialize().start().shoot(0);
                ok(p.attach(image, file("attached.yuv"), null));
                ok(saveYuv(p, image, file("saved.yuv")));
                equal(Panorama.packed(image, format), read(file("attached.yuv")));
                equal(Panorama.packed(image, format), read(file("saved.yuv")));

                ok(p.attach(image, file("no/such/folder"), null));
                ok(saveYuv(p, image, file("no/such/folder")));
            }
        }
        try (Panorama p = new Panorama().initialize()) {
            ok(nativeStart(p.obj, 6, 5));
            ok(saveYuv(p, p.shoot(0), file("odd.yuv")));
            equal(6 * (5 + 2), read(file("odd.yuv")).length);
        }
    }

    public void theLogTellsOfTheSweep() throws Exception {
        try (Panorama p = new Panorama().initialize().start().sweep(0, 32).sweep(32, 32)) {
            status(ERROR_STATE, nativeSaveLog(p.obj, file("log"), null));
            check(!new File(file("log")).exists(), "a log before the end");
            ok(nativeSaveLog(p.end(END_OPEN).obj, file("log"), null));
            String log = new String(read(file("log")));
            String figure = "[5-8]\\.\\d{6}\n";
            check(log.matches("\\*{5} Stitching info \\*{5}\nattach num      : 6\ndraw num        : 4\n"
                    + "max mov\\(draw\\)   : " + figure + "ave mov\\(draw\\)   : " + figure
                    + "ave mov\\(all\\)    : " + figure + "use sensor cnt1 : 0\nuse sensor cnt2 : 0\n"), log);
            ok(nativeSaveLog(p.obj, file("log"), "100%s"));
            equal(log + "\n100%s\n", new String(read(file("log"))));
            ok(nativeSaveLog(p.obj, file("no/such/folder"), null));
        }
    }
}
