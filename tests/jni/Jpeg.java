import static java.nio.charset.StandardCharsets.ISO_8859_1;

import java.nio.ByteBuffer;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.regex.Matcher;
import java.util.regex.Pattern;
import kavori.KavoriZelvan3.GalleryInfo;

/** A saved file, as an independent decoder sees it. */
class Jpeg {
    static final int RED = 0, GREEN = 1, BLUE = 2;

    final int width, height;
    /** What stands in the APP1 segments behind their identifiers; null where there is none. */
    ByteBuffer exif;
    String xmp;

    private final String path;
    private final byte[] rgb;

    Jpeg(String path) throws Exception {
        this.path = path;
        byte[] ppm = Test.run("djpeg", "-nosmooth", "-pnm", path);
        String[] header = new String(ppm, 0, 20, ISO_8859_1).split("\\s");
        width = Integer.parseInt(header[1]);
        height = Integer.parseInt(header[2]);
        rgb = Arrays.copyOfRange(ppm, ppm.length - 3 * width * height, ppm.length);

        ByteBuffer file = ByteBuffer.wrap(Test.read(path));
        for (int at = 2; file.getChar(at) == 0xFFE1; at += 2 + file.getChar(at + 2)) {
            int length = file.getChar(at + 2) - 2;
            String content = new String(file.array(), at + 4, length, ISO_8859_1);
            if (content.startsWith("Exif\0\0")) exif = file.slice(at + 10, length - 6);
            if (content.startsWith("http://ns.adobe.com/xap/1.0/\0")) xmp = content;
        }
    }

    int get(int x, int y, int channel) {
        return rgb[3 * (y * width + x) + channel] & 255;
    }

    double meanOfRow(int y, int channel) {
        double sum = 0;
        for (int x = 0; x < width; ++x) sum += get(x, y, channel);
        return sum / width;
    }

    /** Blue sky above, green grass below. */
    void checkColours() {
        Test.check(meanOfRow(0, BLUE) > meanOfRow(0, RED) + 60, "the sky is not blue");
        int last = height - 1;
        Test.check(meanOfRow(last, GREEN) > meanOfRow(last, RED) + 30, "the grass is not green");
        Test.check(meanOfRow(last, RED) > meanOfRow(last, BLUE) + 10, "the grass is bluish");
    }

    /** The mean difference between luma rows of `columns` bytes and the picture from (left, top) on. */
    double differenceTo(byte[] luma, int columns, int rows, int left, int top) {
        double sum = 0;
        for (int y = 0; y < rows; ++y) {
            for (int x = 0; x < columns; ++x) {
                sum += Math.abs(luma(left + x, top + y) - (luma[y * columns + x] & 255));
            }
        }
        return sum / columns / rows;
    }

    double luma(int x, int y) {
        return 0.299 * get(x, y, RED) + 0.587 * get(x, y, GREEN) + 0.114 * get(x, y, BLUE);
    }

    // ------------------------------------------------------------------------------------------- metadata

    String gpano(String name) {
        Matcher match = Pattern.compile("GPano:" + name + "=\"([^\"]*)\"").matcher(xmp);
        Test.check(match.find(), name);
        return match.group(1);
    }

    /** The packet says what `info` says, agrees with the picture's size, and puts it inside a sphere. */
    void checkPacket(GalleryInfo info) {
        String[] names = {"FullPanoWidth", "FullPanoHeight", "CroppedAreaLeft", "CroppedAreaTop",
                "CroppedAreaImageWidth", "CroppedAreaImageHeight"};
        Test.equal(figuresOf(info),
                Arrays.stream(names).mapToInt(n -> Integer.parseInt(gpano(n + "Pixels"))).toArray());
        Test.equal(new int[] {width, height}, new int[] {info.crop_width, info.crop_height});
        Test.check(info.crop_left >= 0 && info.crop_left + width <= info.whole_width, "beside the sphere");
        Test.check(info.crop_top >= 0 && info.crop_top + height <= info.whole_height, "beyond a pole");
        Test.near(info.whole_width / 2.0, info.whole_height, 1);
    }

    static int[] figuresOf(GalleryInfo info) {
        return new int[] {info.whole_width, info.whole_height, info.crop_left, info.crop_top, info.crop_width,
                info.crop_height};
    }

    /** A short or long value of the first directory (0) or the thumbnail's (1), in big-endian data. */
    int exifValue(int directory, int tag) {
        int at = exif.getInt(4);
        if (directory == 1) at = exif.getInt(at + 2 + 12 * exif.getChar(at));
        for (int entry = at + 2; entry < at + 2 + 12 * exif.getChar(at); entry += 12) {
            if (exif.getChar(entry) != tag) continue;
            return exif.getChar(entry + 2) == 3 ? exif.getChar(entry + 8) : exif.getInt(entry + 8);
        }
        throw new AssertionError("no tag " + tag);
    }

    Jpeg thumbnail() throws Exception {
        byte[] bytes = new byte[exifValue(1, 514)];
        exif.get(exifValue(1, 513), bytes);
        return new Jpeg(Files.write(Path.of(path + ".thumbnail"), bytes).toString());
    }
}
