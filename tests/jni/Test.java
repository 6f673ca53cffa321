import java.io.ByteArrayOutputStream;
import java.io.FileDescriptor;
import java.io.FileOutputStream;
import java.io.IOException;
import java.io.PrintStream;
import java.lang.reflect.Field;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.nio.ByteBuffer;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.Comparator;
import java.util.Objects;

/** Runs the public methods of a class, or those that are named: Test SaveTest [method]... */
public class Test {
    private static Path folder;

    public static void main(String[] arguments) throws Exception {
        System.loadLibrary("kavori");
        Class<?> tests = Class.forName(arguments[0]);
        Method[] methods = tests.getDeclaredMethods();
        Arrays.sort(methods, Comparator.comparing(Method::getName));
        run("rm", "-rf", tests.getName());

        // The report comes last, behind all that the library has logged.
        ByteArrayOutputStream text = new ByteArrayOutputStream();
        PrintStream report = new PrintStream(text);
        int passed = 0, failed = 0;
        for (Method method : methods) {
            boolean isWanted = arguments.length == 1 || Arrays.asList(arguments).contains(method.getName());
            if (!Modifier.isPublic(method.getModifiers()) || !isWanted) continue;
            folder = Files.createDirectories(Path.of(tests.getName(), method.getName()));
            try {
                method.invoke(tests.getConstructor().newInstance());
                report.println("ok     " + method.getName());
                ++passed;
            } catch (InvocationTargetException failure) {
                report.println("FAILED " + method.getName());
                failure.getCause().printStackTrace(report);
                ++failed;
            }
        }
        System.out.print(text);
        System.exit(passed > 0 && failed == 0 ? 0 : 1);
    }

    /** A path in the test's own folder, which stays to be looked at. */
    static String file(String name) {
        return folder + "/" + name;
    }

    static byte[] read(String path) throws IOException {
        return Files.readAllBytes(Path.of(path));
    }

    static int descriptorOf(FileOutputStream stream) throws Exception {
        Field number = FileDescriptor.class.getDeclaredField("fd");
        number.setAccessible(true);
        return number.getInt(stream.getFD());
    }

    /** What a program prints. It has to succeed. */
    static byte[] run(String... command) throws Exception {
        ProcessBuilder builder = new ProcessBuilder(command).redirectError(ProcessBuilder.Redirect.INHERIT);
        builder.environment().remove("LD_PRELOAD");
        Process process = builder.start();
        byte[] output = process.getInputStream().readAllBytes();
        equal(0, process.waitFor());
        return output;
    }

    static ByteBuffer direct(byte[] bytes) {
        return ByteBuffer.allocateDirect(bytes.length).put(bytes);
    }

    static byte[] bytesOf(ByteBuffer buffer) {
        byte[] bytes = new byte[buffer.capacity()];
        buffer.clear().get(bytes);
        return bytes;
    }

    // --------------------------------------------------------------------------------------------- checks

    static void check(boolean holds, Object what) {
        if (!holds) throw new AssertionError(what);
    }

    static void status(int expected, int actual) {
        check(expected == actual, String.format("status 0x%08X, not 0x%08X", actual, expected));
    }

    static void ok(int actual) {
        status(0, actual);
    }

    /** Arrays are compared by their elements. */
    static void equal(Object expected, Object actual) {
        if (Objects.deepEquals(expected, actual)) return;
        String both = Arrays.deepToString(new Object[] {actual, expected});
        throw new AssertionError("got and expected " + both.substring(0, Math.min(both.length(), 1000)));
    }

    static void near(double expected, double actual, double tolerance) {
        check(Math.abs(actual - expected) <= tolerance,
                actual + " is not within " + tolerance + " of " + expected);
    }
}
