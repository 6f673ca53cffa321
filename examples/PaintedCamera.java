import static kavori.KavoriZelvan3.YUV420_PLANAR;
import static kavori.KavoriZelvan3.YVU420_SEMIPLANAR;

import java.nio.ByteBuffer;

/** Stands in for a phone's camera: it turns in a painted landscape, and hands out frames as Android does. */
public class PaintedCamera {
    /** The planes of a frame. Rows are padded, and each buffer ends with its last sample. */
    public record Image(ByteBuffer y, ByteBuffer u, ByteBuffer v, int lumaStride, int chromaStride) {}

    private static final int PADDING = 16;

    public final int width, height;
    public final double aovx, aovy;

    private final double focal;
    // The landscape on a cylinder around the camera, twice as fine as the frames; a pixel is 0xYYUUVV.
    private final int columns, rows;
    private final int[] landscape;

    /** The size is even; `aovx` is the angle of view across the width, in degrees. */
    public PaintedCamera(int width, int height, double aovx) {
        this.width = width;
        this.height = height;
        this.aovx = aovx;
        focal = width / 2.0 / Math.tan(Math.toRadians(aovx / 2));
        aovy = 2 * Math.toDegrees(Math.atan(height / 2.0 / focal));
        columns = (int) (4 * Math.PI * focal);
        rows = 3 * height;
        landscape = new int[columns * rows];
        for (int x = 0; x < columns; ++x) paintColumn(x);
    }

    /** Looks `yaw` degrees to the right, and some few degrees `up`. */
    public Image shoot(double yaw, double up, String format) {
        boolean isPlanar = format.equals(YUV420_PLANAR), isVFirst = format.equals(YVU420_SEMIPLANAR);
        int stride = width + PADDING, chromaStride = isPlanar ? stride / 2 : stride, step = isPlanar ? 1 : 2;
        int pairs = stride * height;
        int u = isVFirst ? pairs + 1 : pairs;
        int v = isPlanar ? u + chromaStride * height / 2 : isVFirst ? pairs : pairs + 1;

        byte[] bytes = new byte[stride * height * 3 / 2];
        double horizon = rows / 2.0 - 2 * focal * Math.toRadians(up);
        for (int x = 0; x < width; ++x) {
            double right = x - width / 2.0, turn = yaw / 360 + Math.atan(right / focal) / (2 * Math.PI);
            int column = Math.floorMod((int) Math.round(turn * columns), columns) * rows;
            double scale = 2 * focal / Math.hypot(right, focal);
            for (int y = 0; y < height; ++y) {
                int pixel = landscape[column + (int) (horizon + (y - height / 2) * scale)];
                int chroma = y / 2 * chromaStride + x / 2 * step;
                bytes[y * stride + x] = (byte) (pixel >> 16);
                bytes[u + chroma] = (byte) (pixel >> 8);
                bytes[v + chroma] = (byte) pixel;
            }
        }
        ByteBuffer all = ByteBuffer.allocateDirect(bytes.length).put(bytes);
        int chromaBytes = (height / 2 - 1) * chromaStride + (width / 2 - 1) * step + 1;
        return new Image(all.slice(0, pairs - PADDING), all.slice(u, chromaBytes), all.slice(v, chromaBytes),
                stride, chromaStride);
    }

    // From the top: sky with clouds, hills, a row of houses, a meadow. Heights are about degrees.
    private void paintColumn(int x) {
        double yaw = 360.0 * x / columns;
        double hills = 3 + 9 * noise(yaw, 0, 20) + 2 * noise(yaw, 0, 4);
        int house = (int) (yaw / 12);
        double across = yaw % 12 - 6, eaves = 5 * random(house, 1) - 2;
        double inside = 3 + 2 * random(house, 2) - Math.abs(across); // from the nearer wall
        for (int y = 0; y < rows; ++y) {
            double up = Math.toDegrees((rows / 2.0 - y) / (2 * focal));
            double grain = 0.5 * noise(yaw, up, 5) + 0.5 * noise(yaw, up, 1.5);
            boolean isHouse = inside > 0 && up > -6 && up < eaves + 0.7 * inside;
            int colour;
            if (isHouse && up > eaves) {
                colour = yuvOf(150 + 70 * grain, 50, 40);
            } else if (isHouse) {
                boolean isWindow = (across + 7.5) % 2 > 1 && (up + 6) % 2.5 > 1.2;
                colour = isWindow ? yuvOf(40, 50, 70) : yuvOf(235, 190 + 40 * random(house, 3), 160);
            } else if (up < -5) {
                colour = yuvOf(30 + 70 * grain, 70 + 120 * grain, 30);
            } else if (up < hills) {
                colour = yuvOf(20 + 50 * grain, 40 + 70 * grain, 30 + 50 * grain);
            } else {
                colour = yuvOf(60 + 150 * grain * grain, 120 + 110 * grain * grain, 240);
            }
            landscape[x * rows + y] = colour;
        }
    }

    private static int yuvOf(double red, double green, double blue) {
        double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
        double u = 128 + 0.564 * (blue - luma), v = 128 + 0.713 * (red - luma);
        return (int) luma << 16 | (int) u << 8 | (int) v;
    }

    /** Spots of about `size` degrees, 0 to 1, that go all the way round. */
    private static double noise(double yaw, double up, double size) {
        double x = yaw / size, y = (up + 90) / size, fx = x - (int) x, fy = y - (int) y;
        int left = (int) x, right = (left + 1) % (int) (360 / size), row = (int) y;
        return (1 - fy) * ((1 - fx) * random(left, row) + fx * random(right, row))
                + fy * ((1 - fx) * random(left, row + 1) + fx * random(right, row + 1));
    }

    private static double random(int x, int y) {
        int hash = (x * 7919 + y * 104729 + 1) * 0x9E3779B1;
        return ((hash ^ hash >>> 15) * 0x85EBCA6B >>> 16) / 65536.0;
    }
}
