import static kavori.KavoriZelvan3.*;

import java.io.ByteArrayOutputStream;
import java.nio.ByteBuffer;
import java.util.Arrays;

/** A capture and its result, with the steps that most tests take on their way. */
class Panorama extends Test implements AutoCloseable {
    static final int WIDTH = 240, HEIGHT = 180;
    static final double STEP = 8;
    static final PaintedCamera CAMERA = new PaintedCamera(WIDTH, HEIGHT, 60);
    static final String FIRST_DATE = "2024-05-17T18:30:00Z", LAST_DATE = "2024-05-17T18:30:09Z";

    long obj = createNativeObject(), out = createNativeOutputInfoObject();
    final InitParam param = new InitParam();
    final GalleryInfo info = new GalleryInfo();
    /** What was cut out last. */
    int[] rect = new int[4];

    Panorama() {
        param.direction = SWEEP_RIGHT;
        param.input_width = WIDTH;
        param.input_height = HEIGHT;
        param.aovx = CAMERA.aovx;
        param.aovy = CAMERA.aovy;
        param.goal_angle = 120;
    }

    /** A short sweep that has ended, and is cut out. */
    static Panorama ended(int mode) {
        return new Panorama().initialize().start().sweep(0, 40).end(mode).cutOut();
    }

    @Override
    public void close() {
        deleteNativeObject(obj);
        deleteNativeOutputInfoObject(out);
    }

    Panorama initialize() {
        ok(nativeInitialize(obj, param, out));
        ok(nativeSetShrinkRatio(obj, 2));
        return this;
    }

    Panorama start() {
        ok(nativeStart(obj, param.input_width, param.input_height));
        return this;
    }

    PaintedCamera.Image shoot(double yaw) {
        return CAMERA.shoot(yaw, 0, param.input_format);
    }

    int attach(PaintedCamera.Image image, String dumpPath, double[] centre) {
        return nativeAttachYuv(obj, image.y(), image.u(), image.v(), image.lumaStride(), image.chromaStride(),
                image.chromaStride(), 0, 0, 0, dumpPath, centre);
    }

    Panorama sweep(double from, double to) {
        for (int i = 0; i <= Math.abs(to - from) / STEP; ++i) {
            ok(attach(shoot(from + Math.copySign(i * STEP, to - from)), null, null));
        }
        return this;
    }

    Panorama end(int mode) {
        ok(nativeEnd(obj, mode, 0));
        return this;
    }

    Panorama cutOut() {
        ok(nativeGetClippingRect(obj, rect));
        return cutOut(rect);
    }

    Panorama cutOut(int... edges) {
        rect = edges;
        ok(nativeCreateOutputImage(obj, rect[0], rect[1], rect[2], rect[3]));
        return this;
    }

    int width() {
        return rect[2] - rect[0];
    }

    int height() {
        return rect[3] - rect[1];
    }

    /** Of the cut-out. */
    byte[] pixels() {
        byte[] bytes = new byte[width() * height() * 3 / 2];
        ok(nativeGetOutputImage(obj, bytes, rect[0], rect[1], rect[2], rect[3]));
        return bytes;
    }

    int[] canvasSize() {
        int[] size = {-1, -1};
        ok(nativeGetOutputSize(obj, size));
        return size;
    }

    int direction() {
        int[] direction = {-1};
        ok(nativeGetDirection(obj, direction));
        return direction[0];
    }

    int save(String path, int fd, boolean is360) {
        return nativeSavePanorama360(obj, 0, path, fd, FIRST_DATE, LAST_DATE, is360, info, true, false);
    }

    Jpeg saved(String name, boolean is360) throws Exception {
        ok(save(file(name), NO_DESCRIPTOR, is360));
        return new Jpeg(file(name));
    }

    int prepare(boolean is360) {
        return nativePreparePanorama360(obj, 0, FIRST_DATE, LAST_DATE, is360, info);
    }

    int saveLater(String path, boolean useWdr) {
        return nativeSavePanorama360Delay(out, path, NO_DESCRIPTOR, useWdr, ENDED_OPEN, false);
    }

    Jpeg savedLater(String name, boolean useWdr) throws Exception {
        ok(saveLater(file(name), useWdr));
        return new Jpeg(file(name));
    }

    /** The planes of a frame without their padding. */
    static byte[] packed(PaintedCamera.Image image, String format) {
        ByteArrayOutputStream out = new ByteArrayOutputStream();
        putRows(out, bytesOf(image.y()), image.lumaStride(), WIDTH);
        if (format.equals(YUV420_PLANAR)) {
            putRows(out, bytesOf(image.u()), image.chromaStride(), WIDTH / 2);
            putRows(out, bytesOf(image.v()), image.chromaStride(), WIDTH / 2);
        } else {
            boolean isVFirst = format.equals(YVU420_SEMIPLANAR);
            ByteBuffer first = isVFirst ? image.v() : image.u(), second = isVFirst ? image.u() : image.v();
            byte[] pairs = Arrays.copyOf(bytesOf(first), first.capacity() + 1);
            pairs[first.capacity()] = second.get(second.capacity() - 1);
            putRows(out, pairs, image.chromaStride(), WIDTH);
        }
        return out.toByteArray();
    }

    private static void putRows(ByteArrayOutputStream out, byte[] plane, int stride, int rowBytes) {
        for (int at = 0; at < plane.length; at += stride) out.write(plane, at, rowBytes);
    }
}
