import java.nio.ByteBuffer;
import java.nio.ByteOrder;
import java.util.Arrays;

/** A bitmap as the library takes it off Android. Rows are padded, and the padding must stay as it is. */
class Bitmap {
    static final int UNWRITTEN = 0x5A5A5A5A;

    int width, height, stride;
    ByteBuffer pixels;

    Bitmap(int width, int height, int padding) {
        this.width = width;
        this.height = height;
        stride = 4 * width + padding;
        byte[] bytes = new byte[stride * height];
        Arrays.fill(bytes, (byte) UNWRITTEN);
        pixels = Test.direct(bytes).order(ByteOrder.LITTLE_ENDIAN);
    }

    /** The first byte is the lowest. */
    int get(int x, int y) {
        return pixels.getInt(y * stride + 4 * x);
    }

    void checkPadding() {
        for (int y = 0; y < height; ++y) {
            for (int i = 4 * width; i < stride; ++i) Test.equal((byte) UNWRITTEN, pixels.get(y * stride + i));
        }
    }
}
