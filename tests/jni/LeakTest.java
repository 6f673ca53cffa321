import static kavori.KavoriZelvan3.*;

import java.io.File;
import java.io.FileOutputStream;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;

/** Many captures in one process, ended in every way, leave nothing behind. */
public class LeakTest extends Test {
    private static final int CAPTURES = Integer.getInteger("captures", 200), WAYS = 5;

    private final PaintedCamera.Image[] frames = new PaintedCamera.Image[2];
    private final Bitmap bitmap = new Bitmap(64, 16, 0);

    private void begin(Panorama p) {
        p.initialize().start();
        for (PaintedCamera.Image frame : frames) {
            ok(p.attach(frame, file("frame.yuv"), null));
            ok(nativeSetPreviewImage(p.obj, 400, 100));
            ok(nativeUpdatePreviewImage(p.obj, bitmap));
        }
    }

    private void saveInEveryWay(Panorama p, boolean useWdr) throws Exception {
        p.end(END_CLOSE_LOOP).cutOut().cutOut();
        ok(p.prepare(true));
        ok(p.prepare(true));
        try (FileOutputStream stream = new FileOutputStream(file("now.jpg"))) {
            ok(p.save(null, descriptorOf(stream), true));
        }
        status(ERROR_FILE, p.save("/dev/full", NO_DESCRIPTOR, false));
        ok(nativeSaveLog(p.obj, file("log"), "text"));
        ok(nativeFinish(p.obj));
        ok(p.saveLater(file("later.jpg"), useWdr));
    }

    // All but the first way leave the engine in the middle of its work.
    private void capture(int way, boolean useWdr) throws Exception {
        try (Panorama p = new Panorama(); Panorama other = new Panorama()) {
            begin(p);
            switch (way) {
                case 0 -> saveInEveryWay(p, useWdr);
                case 1 -> begin(p);
                case 2 -> {
                    deleteNativeOutputInfoObject(p.out);
                    p.out = 0;
                    status(ERROR_STATE, p.attach(frames[0], null, null));
                    equal(new int[] {0, 0}, p.canvasSize());
                }
                case 3 -> {
                    ok(nativeInitialize(other.obj, other.param, p.out));
                    status(ERROR_STATE, p.attach(frames[0], null, null));
                }
                default -> ok(nativeYuv2Bitmap8888(new byte[64 * 72], 64, 48, bitmap, 90, CHROMA_U_FIRST));
            }
        }
    }

    private static int countOf(String folder) {
        return new File("/proc/self/" + folder).list().length;
    }

    /** A joined thread stays listed for a moment, and the machine itself opens files now and then. */
    private static void fallsTo(int before, String folder) throws Exception {
        int count = countOf(folder);
        for (int i = 0; i < 500 && count > before; ++i) {
            Thread.sleep(10);
            count = countOf(folder);
        }
        check(count <= before, folder + ": " + count + " after " + before);
    }

    /** Of the address space: the resident ones would count qemu's own as well. */
    private static long mappedPages() throws Exception {
        long bytes = 0;
        for (String line : Files.readAllLines(Path.of("/proc/self/maps"))) {
            String[] fields = line.split("[- ]", 3);
            bytes += Long.parseUnsignedLong(fields[1], 16) - Long.parseUnsignedLong(fields[0], 16);
        }
        return bytes / 4096;
    }

    /** One capture of each way. Tells by how many pages the process has grown. */
    private long round(boolean useWdr) throws Exception {
        long before = mappedPages();
        for (int way = 0; way < WAYS; ++way) capture(way, useWdr);
        return mappedPages() - before;
    }

    private long[] runRounds(int count, boolean useWdr) throws Exception {
        round(useWdr); // what the machine and Mesa open on first use stays
        int threads = countOf("task"), descriptors = countOf("fd");
        long[] pages = new long[count];
        for (int i = 0; i < count; ++i) pages[i] = round(useWdr);
        fallsTo(threads, "task");
        fallsTo(descriptors, "fd");
        return pages;
    }

    public void noThreadDescriptorOrMemoryStays() throws Exception {
        for (int i = 0; i < frames.length; ++i) {
            frames[i] = Panorama.CAMERA.shoot(i * Panorama.STEP, 0, YVU420_SEMIPLANAR);
        }
        long[] growth = runRounds(CAPTURES / WAYS, false);
        System.out.println("Pages more after each round: " + Arrays.toString(growth));
        // The machine grows now and then, a leak in every round. The address sanitizer holds freed blocks
        // back, and finds every lost one itself.
        Arrays.sort(growth);
        if (System.getenv("ASAN_OPTIONS") == null) check(growth[growth.length / 4] < 16, "memory is lost");

        // Last, since Mesa leaves room in the heap where a leak would not show.
        runRounds(2, true);
    }
}
