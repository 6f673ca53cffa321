import static kavori.KavoriZelvan3.*;

import java.time.Instant;
import java.time.temporal.ChronoUnit;

/**
 * A capture as a camera application runs it, with a painted landscape in front of the camera. After ./check:
 *
 *     java -Djava.library.path=build/release -cp build/release/kavori.jar:build/release/examples.jar Capture
 */
public class Capture {
    private static final double SWEEP = 150, STEP = 3; // degrees

    public static void main(String[] arguments) {
        System.loadLibrary("kavori");
        String path = arguments.length > 0 ? arguments[0] : "panorama.jpg";
        long capture = createNativeObject(), result = createNativeOutputInfoObject();
        try {
            int endStatus = sweep(capture, result, new PaintedCamera(640, 360, 60));
            deleteNativeObject(capture);
            capture = 0;
            // The result stands alone now. An application leaves the rest to a thread in the background.
            check(nativeSavePanorama360Delay(result, path, NO_DESCRIPTOR, false, endStatus, false));
            System.out.println("Saved " + path);
        } finally {
            deleteNativeObject(capture);
            deleteNativeOutputInfoObject(result);
        }
    }

    /** Leaves the picture in `result`, ready to be saved, and returns how the capture ended. */
    private static int sweep(long capture, long result, PaintedCamera camera) {
        InitParam param = new InitParam();
        param.input_format = param.output_format = YVU420_SEMIPLANAR;
        param.direction = SWEEP_HORIZONTAL;
        param.input_width = camera.width;
        param.input_height = camera.height;
        param.aovx = camera.aovx;
        param.aovy = camera.aovy;
        param.goal_angle = SWEEP + camera.aovx;
        check(nativeInitialize(capture, param, result));
        check(nativeSetShrinkRatio(capture, 2)); // these frames are small already
        check(nativeStart(capture, camera.width, camera.height));

        String firstDate = now();
        for (double yaw = 0; yaw <= SWEEP; yaw += STEP) {
            PaintedCamera.Image image = camera.shoot(yaw, 0, YVU420_SEMIPLANAR);
            int status = nativeAttachYuv(capture, image.y(), image.u(), image.v(), image.lumaStride(),
                    image.chromaStride(), image.chromaStride(), 0, 0, 0, null, null);
            check(status); // STOP_CAPTURING, too, leaves nothing to save
        }

        // A full turn whose ends do not fit gives a code, and a good picture all the same.
        int ended = nativeEnd(capture, END_CLOSE_LOOP, 0);
        int endStatus = nativeGetEndStatus(capture);
        if (endStatus == ENDED_UNFINISHED) check(ended);

        int[] rect = new int[4];
        check(nativeGetClippingRect(capture, rect));
        check(nativeCreateOutputImage(capture, rect[0], rect[1], rect[2], rect[3]));
        GalleryInfo info = new GalleryInfo();
        check(nativePreparePanorama360(capture, 0, firstDate, now(), false, info));
        check(nativeFinish(capture));
        System.out.printf("%dx%d pixels, %.0f degrees wide%n", info.crop_width, info.crop_height,
                360.0 * info.crop_width / info.whole_width);
        return endStatus;
    }

    private static String now() {
        return Instant.now().truncatedTo(ChronoUnit.SECONDS).toString();
    }

    private static void check(int status) {
        if (status != OK) throw new IllegalStateException(String.format("Kavori answered 0x%08X", status));
    }
}
