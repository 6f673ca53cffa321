import static kavori.KavoriZelvan3.*;

import java.util.Random;

/** Camera frames into bitmaps, against a model that works out one pixel at a time. */
public class PreviewTest extends Test {
    private record Frame(int width, int height, byte[] bytes) {
        Frame(int width, int height) {
            this(width, height, new byte[width * height + (width + 1) / 2 * 2 * ((height + 1) / 2)]);
        }

        int luma(int x, int y) {
            return bytes[Math.min(y, height - 1) * width + Math.min(x, width - 1)] & 255;
        }

        int chromaIndex(int x, int y, int which) {
            return width * height + y / 2 * ((width + 1) / 2 * 2) + x / 2 * 2 + which;
        }

        int pixel(int x, int y, int order) {
            int u = (bytes[chromaIndex(x, y, order)] & 255) - 128;
            int v = (bytes[chromaIndex(x, y, 1 - order)] & 255) - 128;
            int luma = luma(x, y) << 16;
            return 0xFF000000 | channel(luma + 91881 * v) << 16 | channel(luma - 22544 * u - 46793 * v) << 8
                    | channel(luma + 116130 * u);
        }

        Frame resized(int columns, int rows) {
            if (columns == width && rows == height) return this;
            Frame out = new Frame(columns, rows);
            int step = width * 32768 / Math.max(columns & ~1, 1);
            for (int y = 0; y < rows; ++y) {
                long down = (long) y * height * 32768 / Math.max(rows & ~1, 1);
                int sy = (int) Math.min(down >> 15, height - 1), fy = (int) (down >> 11 & 15);
                for (int x = 0; x < (columns + 1) / 2 * 2; ++x) {
                    int sx = Math.min(x * step >> 15, width - 1), fx = x * step >> 11 & 15;
                    byte chroma = bytes[chromaIndex(sx, sy, x % 2)];
                    if (y % 2 == 0) out.bytes[out.chromaIndex(x, y, x % 2)] = chroma;
                    int sum = (16 - fy) * ((16 - fx) * luma(sx, sy) + fx * luma(sx + 1, sy))
                            + fy * ((16 - fx) * luma(sx, sy + 1) + fx * luma(sx + 1, sy + 1));
                    if (x < columns) out.bytes[y * columns + x] = (byte) (sum >> 8);
                }
            }
            return out;
        }

        private static int channel(int value) {
            return Math.max(0, Math.min(value >> 16, 255));
        }
    }

    public void coloursAndCorners() {
        // White, and three times black, which the chroma makes red.
        byte[] yuv = {-1, 0, 0, 0, -1, -128};
        int[][] rotationsAndCorners = {{0, 0, 0}, {90, 1, 0}, {180, 1, 1}, {270, 0, 1}, {45, 0, 0}};
        for (int[] row : rotationsAndCorners) {
            Bitmap bitmap = new Bitmap(2, 2, 0);
            ok(nativeYuv2Bitmap8888(yuv, 2, 2, bitmap, row[0], CHROMA_V_FIRST));
            equal(0xFFFFA4FF, bitmap.get(row[1], row[2]));
            equal(0xFFB20000, bitmap.get(1 - row[1], row[2]));
        }
    }

    public void everyPixelIsTheModels() {
        Random random = new Random(1);
        for (int i = 0; i < 240; ++i) {
            int limit = i % 3 == 0 ? 6 : i % 3 == 1 ? 70 : 600;
            int rotation = i % 4 * 90, order = random.nextInt(2);
            Frame frame = new Frame(1 + random.nextInt(limit), 1 + random.nextInt(Math.min(limit, 70)));
            random.nextBytes(frame.bytes);
            boolean fits = random.nextBoolean();
            int width = fits ? frame.width : 1 + random.nextInt(limit);
            int height = fits ? frame.height : 1 + random.nextInt(Math.min(limit, 70));
            boolean isTurned = rotation % 180 != 0;
            Bitmap bitmap = new Bitmap(isTurned ? height : width, isTurned ? width : height,
                    random.nextInt(10));

            ok(nativeYuv2Bitmap8888(frame.bytes, frame.width, frame.height, bitmap, rotation, order));
            Frame model = frame.resized(width, height);
            for (int y = 0; y < height; ++y) {
                for (int x = 0; x < width; ++x) {
                    int actual = switch (rotation) {
                        case 90 -> bitmap.get(height - 1 - y, x);
                        case 180 -> bitmap.get(width - 1 - x, height - 1 - y);
                        case 270 -> bitmap.get(y, width - 1 - x);
                        default -> bitmap.get(x, y);
                    };
                    if (actual != model.pixel(x, y, order)) check(false, "case " + i + " at " + x + ", " + y);
                }
            }
            bitmap.checkPadding();
        }
    }
}
