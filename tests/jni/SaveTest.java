import static java.nio.charset.StandardCharsets.UTF_8;
import static kavori.KavoriZelvan3.*;

import java.io.BufferedInputStream;
import java.io.File;
import java.io.FileInputStream;
import java.io.FileOutputStream;
import java.util.Arrays;
import java.util.concurrent.FutureTask;

/** From the canvas to the file. */
public class SaveTest extends Test {
    /** Between a picture and its JPEG file, on average. One pixel to the side makes twice that. */
    private static final double CODING_ERROR = 3;

    private static void checkShows(Jpeg jpeg, Panorama p, int left, int top) {
        near(0, jpeg.differenceTo(p.pixels(), p.width(), p.height(), left, top), CODING_ERROR);
    }

    public void theFileHasThePictureAndItsMetadata() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            Jpeg jpeg = p.saved("open.jpg", false);
            equal(new int[] {p.width(), p.height()}, new int[] {jpeg.width, jpeg.height});
            checkShows(jpeg, p, 0, 0);
            jpeg.checkPacket(p.info);
            double degrees = p.param.goal_angle * jpeg.width / p.canvasSize()[0];
            near(degrees, 360.0 * jpeg.width / p.info.whole_width, 4);
            equal(Panorama.FIRST_DATE, jpeg.gpano("FirstPhotoDate"));
            equal(Panorama.LAST_DATE, jpeg.gpano("LastPhotoDate"));
            equal(1, jpeg.exifValue(0, 274));
            Jpeg thumbnail = jpeg.thumbnail();
            equal(320, thumbnail.width);
            near(320.0 * jpeg.height / jpeg.width, thumbnail.height, 1);
            thumbnail.checkColours();
        }
    }

    public void theSphereIsBlackAroundThePicture() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            // Half the margin is odd for one of the two.
            for (int width : new int[] {200, 202}) {
                Jpeg jpeg = p.cutOut(40, 40, 40 + width, 160).saved("sphere" + width + ".jpg", true);
                jpeg.checkPacket(p.info);
                equal(p.info.whole_width, jpeg.width);
                checkShows(jpeg, p, ((jpeg.width - width) / 2 + 1) & ~1, (jpeg.height - 120) / 2);
                for (int channel = 0; channel < 3; ++channel) {
                    near(0, jpeg.meanOfRow(0, channel) + jpeg.meanOfRow(jpeg.height - 1, channel), 0);
                    near(0, jpeg.get(0, jpeg.height / 2, channel), 0);
                }
            }
        }
    }

    public void aFullTurnFillsTheWidthOfItsSphere() throws Exception {
        try (Panorama p = new Panorama()) {
            p.param.goal_angle = 360 + 1.4 * p.param.aovx;
            p.initialize().start().sweep(0, 376).end(END_CLOSE_LOOP).cutOut();
            equal(ENDED_AS_LOOP, nativeGetEndStatus(p.obj));
            byte[] pixels = p.pixels();
            for (int i = 0; i < p.width() * p.height(); ++i) check(pixels[i] != 0, "the loop has a gap");
            for (boolean is360 : new boolean[] {false, true}) {
                Jpeg jpeg = p.saved("loop-" + is360 + ".jpg", is360);
                jpeg.checkPacket(p.info);
                equal(p.width(), p.info.whole_width);
                checkShows(jpeg, p, 0, (jpeg.height - p.height()) / 2);
            }
        }
    }

    public void savingLaterGivesTheSameFile() throws Exception {
        for (boolean is360 : new boolean[] {false, true}) {
            try (Panorama p = new Panorama().initialize().start().sweep(0, 40).end(END_CLOSE_LOOP)) {
                ok(p.prepare(is360)); // before the cut-out
                int[] prepared = Jpeg.figuresOf(p.info);
                ok(p.cutOut().save(file("now.jpg"), NO_DESCRIPTOR, is360));
                equal(prepared, Jpeg.figuresOf(p.info));
                ok(p.save(file("other.jpg"), NO_DESCRIPTOR, !is360)); // keeps its packet to itself
                deleteNativeObject(p.obj);
                p.obj = 0;
                for (int i = 0; i < 2; ++i) {
                    ok(p.saveLater(file("later.jpg"), false));
                    equal(read(file("now.jpg")), read(file("later.jpg")));
                }
            }
        }
    }

    public void whatWasPreparedHoldsForOneSizeAndOneCapture() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            ok(p.prepare(true));
            Jpeg jpeg = p.cutOut(40, 40, 140, 100).savedLater("voided.jpg", false);
            equal(100, jpeg.width);
            equal(null, jpeg.xmp);

            ok(p.prepare(true));
            ok(p.prepare(false));
            jpeg = p.cutOut(60, 60, 160, 120).savedLater("moved.jpg", false);
            jpeg.checkPacket(p.info);
            checkShows(jpeg, p, 0, 0);

            ok(p.prepare(true));
            p.initialize();
            equal(new int[] {0, 0}, p.canvasSize());
            status(ERROR_STATE, p.saveLater(file("none.jpg"), false));
            p.start().sweep(100, 140).end(END_OPEN).cutOut(60, 60, 160, 120);
            ok(p.prepare(true));
            jpeg = p.savedLater("second.jpg", false);
            equal(null, jpeg.xmp);
            checkShows(jpeg, p, 0, 0);
        }
    }

    public void withoutAPacketThePictureIsSavedAsItIs() throws Exception {
        try (Panorama p = Panorama.ended(END_OPEN)) {
            String path = file("forced.jpg"), date = Panorama.FIRST_DATE;
            ok(nativeSavePanorama360(p.obj, 0, path, NO_DESCRIPTOR, date, date, false, p.info, false, true));
            new Jpeg(path).checkPacket(p.info);

            String tooLong = date.repeat(300);
            ok(nativeSavePanorama360(p.obj, 0, path, NO_DESCRIPTOR, tooLong, date, true, p.info, false,
                    true));
            equal(new int[6], Jpeg.figuresOf(p.info));
            for (Jpeg jpeg : new Jpeg[] {new Jpeg(path), p.saved("open.jpg", true)}) {
                equal(null, jpeg.xmp);
                equal(p.width(), jpeg.width);
            }
        }
    }

    public void rectanglesAreCutToTheCanvasAndToEvenEdges() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            int width = p.canvasSize()[0], height = p.canvasSize()[1];
            byte[] canvas = p.cutOut(0, 0, width, height).pixels();
            int[][][] wantedAndCut = {
                    {{3, 5, 101, 77}, {4, 6, 100, 76}},
                    {{-5, 61, Integer.MAX_VALUE, 64}, {0, 62, width, 64}},
                    {{Integer.MIN_VALUE, -1, width + 1, height + 1}, {0, 0, width, height}}};
            for (int[][] row : wantedAndCut) {
                int[] wanted = row[0], cut = row[1];
                int columns = cut[2] - cut[0], rows = cut[3] - cut[1];
                byte[] expected = new byte[columns * rows * 3 / 2], bytes = new byte[expected.length];
                for (int y = 0; y < rows * 3 / 2; ++y) {
                    int line = y < rows ? cut[1] + y : height + cut[1] / 2 + y - rows;
                    System.arraycopy(canvas, line * width + cut[0], expected, y * columns, columns);
                }
                ok(nativeGetOutputImage(p.obj, bytes, wanted[0], wanted[1], wanted[2], wanted[3]));
                equal(expected, bytes);
                Jpeg jpeg = p.cutOut(wanted).saved("cut.jpg", false);
                equal(new int[] {columns, rows}, new int[] {jpeg.width, jpeg.height});
                jpeg.checkPacket(p.info);
                near(0, jpeg.differenceTo(expected, columns, rows, 0, 0), CODING_ERROR);
            }
            int[][] empty = {{10, 10, 10, 20}, {20, 20, 10, 10}, {3, 3, 5, 9}, {width, 0, width + 9, 9}};
            for (int[] r : empty) {
                status(ERROR_ARGUMENT, nativeCreateOutputImage(p.obj, r[0], r[1], r[2], r[3]));
                status(ERROR_ARGUMENT, nativeGetOutputImage(p.obj, canvas, r[0], r[1], r[2], r[3]));
            }
        }
    }

    public void withoutAPictureNoFileIsTouched() {
        try (Panorama p = new Panorama()) {
            for (Runnable step : new Runnable[] {() -> {}, p::initialize, p::start}) {
                step.run();
                status(ERROR_STATE, nativeCreateOutputImage(p.obj, 0, 0, 8, 8));
                status(ERROR_STATE, nativeGetOutputImage(p.obj, new byte[96], 0, 0, 8, 8));
            }
            status(ERROR_STATE, p.prepare(true));
            p.sweep(0, 16).end(END_CLOSE_LOOP);
            status(ERROR_STATE, p.save(file("none.jpg"), NO_DESCRIPTOR, false));
            status(ERROR_STATE, p.saveLater(file("none.jpg"), true));
            equal(0, new File(file("")).list().length);
        }
    }

    public void aDescriptorStaysOpenAndMayBeAPipe() throws Exception {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            ok(p.save(file("path.jpg"), NO_DESCRIPTOR, false));
            ok(p.prepare(false));
            byte[] expected = read(file("path.jpg"));

            try (FileOutputStream stream = new FileOutputStream(file("between"))) {
                stream.write('<');
                ok(p.save(null, descriptorOf(stream), false));
                stream.write('>');
            }
            byte[] between = read(file("between"));
            equal(expected, Arrays.copyOfRange(between, 1, between.length - 1));

            run("mkfifo", file("pipe"));
            FutureTask<byte[]> reader = new FutureTask<>(() -> {
                try (var stream = new BufferedInputStream(new FileInputStream(file("pipe")))) {
                    return stream.readAllBytes();
                }
            });
            new Thread(reader).start();
            try (FileOutputStream stream = new FileOutputStream(file("pipe"))) {
                ok(nativeSavePanorama360Delay(p.out, null, descriptorOf(stream), false, ENDED_OPEN, false));
            }
            equal(expected, reader.get());
        }
    }

    public void filesThatCannotBeWritten() {
        try (Panorama p = Panorama.ended(END_CLOSE_LOOP)) {
            for (String path : new String[] {file("no/such/folder.jpg"), "/dev/full", null}) {
                status(ERROR_FILE, p.save(path, NO_DESCRIPTOR, false));
                status(ERROR_FILE, p.saveLater(path, false));
            }
            status(ERROR_GENERAL, p.saveLater("\u00E4/".repeat(171), false)); // 513 bytes
            status(ERROR_ARGUMENT, p.saveLater(file("a\0.jpg"), false));
            equal(0, new File(file("")).list().length);
        }
    }

    public void pathsAreUtf8() throws Exception {
        try (Panorama p = Panorama.ended(END_OPEN)) {
            // Characters of 2, 3 and 4 bytes, and two halves that make no pair.
            String name = "\u00E4\u5C71\uD83C\uDF04 \uDF04\uD83C.jpg";
            ok(p.saveLater(file(name), false));
            equal((name + "\n").getBytes(UTF_8), run("ls", file("")));
        }
    }

    public void toneMappingOpensTheShadows() throws Exception {
        try (Panorama p = new Panorama()) {
            p.param.input_format = YUV420_PLANAR;
            p.initialize().start().sweep(0, 40).end(END_CLOSE_LOOP).cutOut();
            ok(p.prepare(false));
            ok(nativeFinish(p.obj));
            Jpeg toned = p.savedLater("toned.jpg", true), plain = p.savedLater("plain.jpg", false);
            checkShows(plain, p, 0, 0);
            toned.checkPacket(p.info);
            toned.checkColours();
            double lift = 0, shadows = 0;
            for (int y = 0; y < plain.height; ++y) {
                for (int x = 0; x < plain.width; ++x) {
                    if (plain.luma(x, y) < 55 || plain.luma(x, y) > 90) continue;
                    lift += toned.luma(x, y) - plain.luma(x, y);
                    ++shadows;
                }
            }
            check(lift / shadows > 10, "the shadows were lifted by " + lift / shadows);
        }
    }

    public void aPictureThatCannotBeToneMappedIsSavedUntouched() throws Exception {
        try (Panorama p = Panorama.ended(END_OPEN).cutOut(40, 80, 200, 88)) { // too low for it
            ok(p.saveLater(file("plain.jpg"), false));
            status(ERROR_MEMORY, p.saveLater(file("toned.jpg"), true));
            equal(read(file("plain.jpg")), read(file("toned.jpg")));
        }
    }
}
