import static kavori.KavoriZelvan3.*;

import java.io.File;
import java.util.Arrays;
import java.util.HashSet;
import java.util.List;
import java.util.Set;
import java.util.function.LongToIntFunction;

/** From initialize to finish. */
public class CaptureTest extends Test {
    public void theExampleSavesAPanorama() throws Exception {
        Capture.main(new String[] {file("example.jpg")});
        Jpeg jpeg = new Jpeg(file("example.jpg"));
        jpeg.checkColours();
        near(190, 360.0 * jpeg.width / Integer.parseInt(jpeg.gpano("FullPanoWidthPixels")), 20);
        equal("Kavori Zelvan Ver.3.0.0 2017/07/27", nativeGetVersion());
    }

    public void buffersAndArraysOfEveryFormatGiveTheRightColours() throws Exception {
        String[][] formats = {{YUV420_SEMIPLANAR, YUV420_SEMIPLANAR}, {YVU420_SEMIPLANAR, YVU420_SEMIPLANAR},
                {YUV420_PLANAR, YUV420_SEMIPLANAR}, {YUV420_PLANAR, YVU420_SEMIPLANAR}};
        for (String[] format : formats) {
            try (Panorama buffers = new Panorama(); Panorama arrays = new Panorama()) {
                for (Panorama p : List.of(buffers, arrays)) {
                    p.param.input_format = format[0];
                    p.param.output_format = format[1];
                    p.initialize().start();
                }
                for (double yaw = 0; yaw <= 32; yaw += Panorama.STEP) {
                    PaintedCamera.Image image = buffers.shoot(yaw);
                    ok(buffers.attach(image, null, null));
                    ok(nativeAttach(arrays.obj, Panorama.packed(image, format[0])));
                }
                equal(buffers.end(END_CLOSE_LOOP).cutOut().pixels(),
                        arrays.end(END_CLOSE_LOOP).cutOut().pixels());
                buffers.saved(format[0] + "-" + format[1] + ".jpg", false).checkColours();
                arrays.savedLater("later.jpg", false).checkColours();
            }
        }
    }

    /** The engine reads an odd size as the next even one. */
    public void framesOfOddSizeHaveWholeBlocks() throws Exception {
        try (Panorama p = new Panorama()) {
            --p.param.input_width;
            --p.param.input_height;
            p.initialize().start();
            for (double yaw = 0; yaw <= 32; yaw += Panorama.STEP) {
                byte[] frame = Panorama.packed(p.shoot(yaw), p.param.input_format);
                status(ERROR_ARGUMENT, nativeAttach(p.obj, Arrays.copyOf(frame, frame.length - 1)));
                ok(nativeAttach(p.obj, frame));
            }
            p.end(END_OPEN).cutOut().saved("odd.jpg", false).checkColours();
        }
    }

    public void theCanvasComesWithTheDirection() {
        try (Panorama p = new Panorama()) {
            p.param.direction = SWEEP_ANY;
            p.initialize().start();
            double[] centre = new double[2];
            status(ERROR_GENERAL, p.attach(p.shoot(0), null, centre));
            equal(SWEEP_ANY, p.direction());
            equal(new int[] {0, 0}, p.canvasSize());

            ok(p.attach(p.shoot(-8), null, centre));
            equal(SWEEP_LEFT, p.direction());
            double first = centre[0];
            p.sweep(-16, -32);
            status(ERROR_STATE, nativeStart(p.obj, 2, 2)); // and the capture goes on as it was
            ok(p.attach(p.shoot(-40), null, centre));
            double columnsPerDegree = p.canvasSize()[0] / p.param.goal_angle;
            near(32, (first - centre[0]) / columnsPerDegree, 2);
            near(p.canvasSize()[1] / 2.0, centre[1], 4);
            near(32 + 60, p.end(END_OPEN).cutOut().width() / columnsPerDegree, 8);
        }
    }

    /** To a phone held upright, the top of the frames is the user's right. */
    public void directionsAreThoseOfTheFramesAndTheCanvasIsUpright() {
        try (Panorama p = new Panorama()) {
            p.param.direction = SWEEP_VERTICAL;
            p.param.output_rotation = 90;
            p.initialize().start().sweep(0, 0);
            double[] first = new double[2], second = new double[2];
            ok(p.attach(Panorama.CAMERA.shoot(0, 4, p.param.input_format), null, first));
            ok(p.attach(Panorama.CAMERA.shoot(0, 8, p.param.input_format), null, second));
            equal(SWEEP_UP, p.direction());
            near(4, (second[0] - first[0]) * p.param.goal_angle / p.canvasSize()[0], 1);
            near(p.canvasSize()[1] / 2.0, second[1], 4);
        }
    }

    public void aTurnAcrossTheSweepStopsTheCapture() {
        try (Panorama p = new Panorama()) {
            p.param.direction = SWEEP_HORIZONTAL;
            p.initialize().start().sweep(0, 0);
            PaintedCamera.Image higher = Panorama.CAMERA.shoot(0, 5, p.param.input_format);
            status(STOP_CAPTURING, p.attach(higher, file("frame.yuv"), null));
            check(!new File(file("frame.yuv")).exists(), "a frame that was not taken was dumped");
            ok(p.attach(higher, null, null));
            ok(nativeAttach(p.obj, Panorama.packed(higher, p.param.input_format)));
            int[] rect = new int[4];
            ok(nativeGetClippingRect(p.end(END_CLOSE_LOOP).obj, rect));
            status(ERROR_ARGUMENT, nativeCreateOutputImage(p.obj, rect[0], rect[1], rect[2], rect[3]));
        }
    }

    public void framesThatTheEngineRefusesAreTold() {
        try (Panorama p = new Panorama().initialize()) {
            byte[] frame = Panorama.packed(p.shoot(0), p.param.input_format);
            status(ERROR_STATE, p.attach(p.shoot(0), null, null));
            status(ERROR_STATE, nativeAttach(p.obj, frame));
            ok(nativeStart(p.obj, Panorama.WIDTH / 2, Panorama.HEIGHT / 2));
            status(ERROR_ARGUMENT, p.attach(p.shoot(0), null, null));
            status(ERROR_ARGUMENT, nativeAttach(p.obj, frame));
        }
    }

    public void formatsThatNoCaptureTakes() {
        try (Panorama p = new Panorama()) {
            p.param.input_format = "NV21";
            status(ERROR_MEMORY, nativeInitialize(p.obj, p.param, p.out));
            p.param.input_format = "RGBA8888";
            status(ERROR_UNSUPPORTED, nativeInitialize(p.obj, p.param, p.out));
            p.param.input_format = p.param.output_format;
            p.initialize().start();

            byte[] frame = new byte[Panorama.WIDTH * Panorama.HEIGHT * 2];
            ok(nativeSetImageFormat(p.obj, "YUV422_YUYV"));
            status(ERROR_STATE, p.attach(p.shoot(0), null, null));
            status(ERROR_ARGUMENT, nativeAttach(p.obj, frame));
            ok(nativeGetImage(p.obj, frame));
            status(ERROR_UNSUPPORTED, nativeSetImageFormat(p.obj, "NV21"));
            status(ERROR_UNSUPPORTED, nativeAttach(p.obj, frame));
            status(ERROR_UNSUPPORTED, nativeGetRotatedSmallImage(p.obj, frame));
        }
    }

    public void howACaptureEnds() {
        int[][] modesAndStatuses = {
                {END_CLOSE_LOOP, ENDED_OPEN}, {END_ABANDON, ENDED_UNFINISHED}, {7, ENDED_OPEN}};
        for (int[] row : modesAndStatuses) {
            try (Panorama p = new Panorama().initialize().start().sweep(0, 16)) {
                equal(0, nativeGetEndStatus(p.obj));
                int[] rect = {1, 1, 1, 1};
                status(ERROR_STATE, nativeGetClippingRect(p.obj, rect));
                equal(new int[4], rect);
                p.end(row[0]);
                ok(nativeFinish(p.obj));
                equal(row[1], nativeGetEndStatus(p.obj));
            }
        }
        try (Panorama p = new Panorama().initialize().start()) {
            status(ERROR_STATE, nativeEnd(p.obj, END_ABANDON, 0)); // no frame
            p.initialize().start().sweep(0, 16);
            status(ERROR_FATAL, nativeFinish(p.obj));
            status(ERROR_ARGUMENT, nativeFinish(p.obj));
        }
    }

    public void aSecondEndChangesNothing() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            p.saved("once.jpg", false);
            status(ERROR_STATE, nativeEnd(p.obj, END_ABANDON, 360));
            equal(ENDED_OPEN, nativeGetEndStatus(p.obj));
            p.saved("twice.jpg", false);
            equal(read(file("once.jpg")), read(file("twice.jpg")));

            ok(nativeFinish(p.obj));
            status(ERROR_ARGUMENT, nativeEnd(p.obj, END_ABANDON, 0));
            equal(ENDED_OPEN, nativeGetEndStatus(p.obj));

            p.initialize().start().sweep(0, 16).end(END_ABANDON);
            equal(ENDED_UNFINISHED, nativeGetEndStatus(p.obj));
        }
    }

    public void thePreviewGrowsWithTheSweep() {
        try (Panorama p = new Panorama().initialize()) {
            Bitmap fitting = new Bitmap(120, 30, 0), other = new Bitmap(50, 40, 12);
            status(ERROR_STATE, nativeSetPreviewImage(p.obj, 8, 8));
            status(ERROR_STATE, nativeSetPreviewImage(p.obj, 120, 30));
            p.start();
            for (double yaw = 0; yaw <= 32; yaw += Panorama.STEP) {
                p.sweep(yaw, yaw);
                ok(nativeUpdatePreviewImage(p.obj, fitting));
            }
            for (int x = 10; x < 80; ++x) equal(255, fitting.get(x, 15) >>> 24);
            equal(0, fitting.get(110, 15));
            int grass = fitting.get(30, 29);
            check((grass & 255) > (grass >> 16 & 255), "red is not the first byte");

            // After the end the engine takes no new one, and the old one is still shown.
            p.end(END_OPEN);
            status(ERROR_STATE, nativeSetPreviewImage(p.obj, 8, 8));
            status(ERROR_STATE, nativeUpdatePreviewImage(p.obj, other));
            for (int y = 0; y < other.height; ++y) {
                for (int x = 0; x < other.width; ++x) {
                    equal(y < fitting.height ? fitting.get(x, y) : Bitmap.UNWRITTEN, other.get(x, y));
                }
            }
            other.checkPadding();

            p.initialize().start().sweep(0, 0);
            status(ERROR_UNSUPPORTED, nativeUpdatePreviewImage(p.obj, fitting));
        }
    }

    public void everySettingChangesThePictureInItsOwnWay() {
        List<LongToIntFunction> settings = List.of(
                obj -> OK,
                obj -> nativeSetShrinkRatio(obj, 3),
                obj -> nativeSetMotionDetectionMode(obj, 1),
                obj -> nativeSetAovGain(obj, 0.9),
                obj -> nativeSetRotationRatio(obj, 0.87),
                obj -> nativeSetZrotationCoeff(obj, 0),
                obj -> nativeSetDistortionCorrectionParam(obj, 0.05, 0, 0, 0),
                obj -> nativeSetDistortionCorrectionParam(obj, 0, 0, 0, 0.05),
                obj -> nativeSetDrawThreshold(obj, 12),
                obj -> nativeSetCalcseamPixnum(obj, 2000),
                obj -> nativeSetSeamsearchRatio(obj, 0.2),
                // Only frames that do not fit are bent.
                obj -> nativeSetRotationRatio(obj, 0.87) | nativeSetUseDeform(obj, 1),
                obj -> nativeSetUseLuminanceCorrection(obj, 1),
                obj -> nativeSetProjectionMode(obj, 1),
                obj -> nativeSetNoiseReductionParam(obj, 64),
                obj -> nativeSetUnsharpStrength(obj, 0));
        Set<Integer> pictures = new HashSet<>();
        for (LongToIntFunction setting : settings) {
            try (Panorama p = new Panorama().initialize()) {
                ok(setting.applyAsInt(p.obj));
                p.start().sweep(0, 40).end(END_OPEN).cutOut();
                check(pictures.add(Arrays.hashCode(p.pixels())), "setting " + settings.indexOf(setting));
            }
        }
    }

    /** The frames stay the same, and only the sensors tell of a turn by 10 degrees to the left. */
    public void sensorsMoveThePanorama() {
        Object[] events = new Object[1001]; // far more than there are local references
        for (int i = 0; i < events.length; ++i) {
            GyroscopeEvent event = new GyroscopeEvent();
            event.mTimeStamp = 5_000_000_000L + i * 1_000_000L;
            event.mValues = new double[] {Math.toRadians(10), 0, 0, 99};
            events[i] = event;
        }
        double[] vector = {Math.sin(Math.toRadians(10) / 2), 0, 0};
        for (LongToIntFunction turn : List.<LongToIntFunction>of(
                obj -> nativeSetGyroscopeData(obj, events), obj -> nativeSetRotationVector(obj, vector))) {
            try (Panorama p = new Panorama().initialize()) {
                status(ERROR_ARGUMENT, nativeSetSensorUseMode(p.obj, 3));
                ok(nativeSetSensorUseMode(p.obj, SENSOR_ONLY));
                status(ERROR_STATE, turn.applyAsInt(p.obj));
                ok(nativeSetGyroscopeData(p.obj, new Object[0]));
                ok(nativeSetRotationVector(p.start().obj, new double[3]));
                double[] before = new double[2], after = new double[2];
                ok(p.attach(p.shoot(0), null, before));
                ok(turn.applyAsInt(p.obj));
                ok(p.attach(p.shoot(0), null, after));
                near(-10, (after[0] - before[0]) * p.param.goal_angle / p.canvasSize()[0], 1);
                near(before[1], after[1], 1);
            }
        }
    }

    private static byte[] pictureWithGravity(double x, double y, double z) {
        try (Panorama p = new Panorama()) {
            p.param.direction = SWEEP_UP;
            p.param.output_rotation = 90;
            ok(nativeSetInitialRotationByGravity(p.initialize().start().obj, x, y, z));
            return p.sweep(0, 0).end(END_OPEN).cutOut().pixels();
        }
    }

    public void gravityTellsWhetherTheCameraLooksUp() {
        byte[] level = pictureWithGravity(0, 9.8, 0);
        equal(level, pictureWithGravity(3, 5, 0));
        check(!Arrays.equals(level, pictureWithGravity(0, 9, 3)), "the tilt has changed nothing");
    }
}
