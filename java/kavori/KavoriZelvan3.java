package kavori;

import java.nio.ByteBuffer;

/**
 * Sweep panoramas for a camera application: hand over the preview frames while the user pans the phone, and
 * save the result as a JPEG file that galleries show as a panorama.
 *
 * <h2>Setting up</h2>
 *
 * Put this file into the application as it is (the library knows it by its package and name), ship
 * {@code libkavori.so}, and call {@code System.loadLibrary("kavori")} once. The library reads and writes the
 * fields of the three small classes below by their names, so a code shrinker has to leave them alone:
 * {@code -keep class kavori.** { *; }}. Any object with the same fields does as well as they do.
 *
 * <h2>A capture</h2>
 *
 * {@code examples/Capture.java} is this list as a program.
 *
 * <ol>
 * <li>{@link #createNativeObject} and {@link #createNativeOutputInfoObject}: the capture and its result.
 * <li>{@link #nativeInitialize}, then the settings and {@link #nativeSetPreviewImage}.
 * <li>{@link #nativeStart}.
 * <li>For each frame: the sensor events that led up to it, {@link #nativeAttachYuv} or {@link #nativeAttach},
 *     and {@link #nativeUpdatePreviewImage}. It is for the application to say when the sweep is over.
 * <li>{@link #nativeEnd}, {@link #nativeGetClippingRect} and {@link #nativeCreateOutputImage}.
 * <li>Either {@link #nativeSavePanorama360} and {@link #nativeFinish}; or, to have the camera ready again at
 *     once or to tone-map, {@link #nativePreparePanorama360} and {@link #nativeFinish} now, and
 *     {@link #nativeSavePanorama360Delay} later.
 * <li>{@link #deleteNativeObject} and {@link #deleteNativeOutputInfoObject}.
 * </ol>
 *
 * <h2>Results</h2>
 *
 * No method throws. Unless told otherwise each returns {@link #OK} or one of the negative {@code ERROR_}
 * codes; where two things failed, their codes are ORed. {@link #ERROR_ARGUMENT} is the answer, before
 * anything is read or written, to the address 0, to null, to an array or buffer that is too short, to a
 * buffer that is not direct, to an object that lacks a field and to a string with a NUL in it. An address
 * that was deleted is not recognised, and must not be used. The log has the tag "KavoriZelvan3 JNI"; the
 * stitcher also writes its timings to the error stream.
 *
 * <h2>Threads</h2>
 *
 * The calls on one capture and its result come from one thread at a time, and better not from the main one:
 * they block while the work is spread over all processors. What a sensor listener hands over and the drawing
 * of the preview are calls on the capture too, and need the lock that the application holds for its frames.
 * Different captures can run side by side.
 *
 * <p>After {@link #nativeFinish} the result can be saved and deleted on another thread, while the capture is
 * deleted or initialized with another result. Until one of those has happened, other calls on the capture
 * must not overlap with calls on the result. Each panorama that waits to be saved has a result of its own.
 *
 * <h2>Buffers and bitmaps</h2>
 *
 * A {@code ByteBuffer} is direct, and counts from its beginning to its capacity, whatever its position and
 * limit. A stride is the bytes from one row to the next. Nothing is kept when a call returns.
 *
 * <p>A bitmap is a mutable {@code android.graphics.Bitmap} of the kind {@code ARGB_8888}; where Android
 * refuses its pixels, its own negative code is returned. An object that is no {@code Bitmap} is not
 * recognised there, and must not be passed. Off Android a bitmap is any object with the fields
 * {@code int width}, {@code int height}, {@code int stride} and {@code ByteBuffer pixels}.
 */
public final class KavoriZelvan3 {
    private KavoriZelvan3() {}

    // ------------------------------------------------------------------------------------------ constants

    public static final int OK = 0;
    /** Not known yet; a path of 512 bytes or more; ends that do not match; a GPU that failed. */
    public static final int ERROR_GENERAL = 0x80000000;
    public static final int ERROR_ARGUMENT = 0x80000001;
    /**
     * The call is out of order. Before {@link #nativeInitialize} and after {@link #nativeFinish} there is no
     * engine to say so, and most calls answer {@link #ERROR_ARGUMENT}.
     */
    public static final int ERROR_STATE = 0x80000002;
    public static final int ERROR_MEMORY = 0x80000004;
    /** The file cannot be opened, or did not take all of the picture. */
    public static final int ERROR_FILE = 0x80000008;
    public static final int ERROR_UNSUPPORTED = 0x80000010;
    /** An engine could not be set up, or was finished in the middle of a capture. */
    public static final int ERROR_FATAL = 0xC0000000;
    /**
     * From {@link #nativeAttachYuv}: the camera has set off across {@link #SWEEP_VERTICAL} or
     * {@link #SWEEP_HORIZONTAL}. There is no picture: abandon the capture.
     */
    public static final int STOP_CAPTURING = 0xC0000001;

    /** Luma, then pairs of U and V: NV12. */
    public static final String YUV420_SEMIPLANAR = "YUV420_SEMIPLANAR";
    /** Luma, then pairs of V and U: NV21. */
    public static final String YVU420_SEMIPLANAR = "YVU420_SEMIPLANAR";
    /** Luma, U and V, each by itself: I420. */
    public static final String YUV420_PLANAR = "YUV420_PLANAR";

    /**
     * The first frames decide. All directions are meant as the frames lie, before {@code output_rotation}: at
     * 90, as for most phones held upright, a pan to the user's right is {@link #SWEEP_UP}, one to the left
     * {@link #SWEEP_DOWN}, and either of them {@link #SWEEP_VERTICAL}.
     */
    public static final int SWEEP_ANY = 0;
    /** The first frames decide between up and down. */
    public static final int SWEEP_VERTICAL = 1;
    /** The first frames decide between left and right. */
    public static final int SWEEP_HORIZONTAL = 2;
    public static final int SWEEP_UP = 3;
    public static final int SWEEP_DOWN = 4;
    public static final int SWEEP_LEFT = 5;
    public static final int SWEEP_RIGHT = 6;

    /** The usual end: a full turn is joined to a loop, and the file is marked as a panorama. */
    public static final int END_CLOSE_LOOP = 0;
    /** A plain wide picture. */
    public static final int END_OPEN = 1;
    /** The user has cancelled: the picture is not finished. */
    public static final int END_ABANDON = 2;

    public static final int ENDED_AS_LOOP = 0;
    public static final int ENDED_OPEN = 1;
    public static final int ENDED_UNFINISHED = 2;

    /**
     * The pixels tell how the camera moves. Sensor events that are sent all the same stand in where the
     * pixels fail, or differ from them by more than 4 degrees; only without events do the pixels alone count.
     */
    public static final int SENSOR_UNUSED = 0;
    /** The sensors say where the pixels are searched. */
    public static final int SENSOR_HINT = 1;
    /** The sensors alone tell how the camera moves, for a whole capture. */
    public static final int SENSOR_ONLY = 2;

    /** For {@link #nativeYuv2Bitmap8888}: which byte of a chroma pair comes first. */
    public static final int CHROMA_U_FIRST = 0, CHROMA_V_FIRST = 1;

    /** For the descriptor of a save that has a path. */
    public static final int NO_DESCRIPTOR = -1;

    // -------------------------------------------------------------------------------------------- records

    /** What {@link #nativeInitialize} has to know about the camera and the panorama. */
    public static class InitParam {
        /** Of the frames: {@link #YUV420_PLANAR}, or the same as the output's. */
        public String input_format = YVU420_SEMIPLANAR;
        /** Of the panorama: {@link #YUV420_SEMIPLANAR} or {@link #YVU420_SEMIPLANAR}. */
        public String output_format = YVU420_SEMIPLANAR;
        /** One of the {@code SWEEP_} constants. */
        public int direction = SWEEP_ANY;
        /** Of a frame, in pixels. */
        public int input_width, input_height;
        /** The camera's angles of view across a frame's width and height, in degrees. */
        public double aovx, aovy;
        /**
         * Degrees clockwise from the frames to the upright picture: 0, 90, 180 or 270. Other values are not
         * refused, and spoil the picture.
         */
        public int output_rotation;
        /** Degrees that the canvas has room for: the turn and one frame. A loop needs 360 and 1.4 frames. */
        public double goal_angle;
    }

    /** Where the saved picture lies on the whole sphere of 360 by 180 degrees, in pixels. */
    public static class GalleryInfo {
        public int whole_width, whole_height;
        public int crop_left, crop_top, crop_width, crop_height;
    }

    /** What the gyroscope has measured at one time. */
    public static class GyroscopeEvent {
        /** In nanoseconds: {@code SensorEvent.timestamp}. */
        public long mTimeStamp;
        /** Radians per second about the device's x, y and z axes: {@code SensorEvent.values}. */
        public double[] mValues = new double[3];
    }

    // ---------------------------------------------------------------------------------- beginning and end

    /** The name, version and date of the panorama engine. */
    public static native String nativeGetVersion();

    /** The address of a new capture, called {@code obj} below; 0 without memory. It can be reused. */
    public static native long createNativeObject();

    /** Finishes the capture if it still runs. Its result stays. 0 is passed over. */
    public static native void deleteNativeObject(long obj);

    /** The address of a new result, called {@code outInfo} below; 0 without memory. It holds the picture. */
    public static native long createNativeOutputInfoObject();

    /** Frees the picture, and first finishes a capture that still draws into it. 0 is passed over. */
    public static native void deleteNativeOutputInfoObject(long outInfo);

    /**
     * Sets a capture up and takes its memory: some 50 MB, and more with the size of the panorama. An earlier
     * capture on {@code obj} is finished, and what {@code outInfo} held is dropped.
     *
     * @param param an {@link InitParam}
     * @return {@link #ERROR_MEMORY} also for an input format that is not known, and for some angles that give
     *     no canvas; {@link #nativeStart} refuses the others
     */
    public static native int nativeInitialize(long obj, Object param, long outInfo);

    /** Starts the threads. The size is the frames', as given to {@link #nativeInitialize}. */
    public static native int nativeStart(long obj, int width, int height);

    /**
     * Draws the frames that still wait, and finishes the picture.
     *
     * <p>A full turn whose ends cannot be joined, because they do not show the same scene or the canvas is
     * too short for both, gives {@link #ERROR_GENERAL}. The picture is good all the same: go on and cut it
     * out whenever {@link #nativeGetEndStatus} is not {@link #ENDED_UNFINISHED}.
     * Without any frame the result is {@link #ERROR_STATE}. A sweep that never got under way ends well, and
     * only {@link #nativeCreateOutputImage} tells that there is no picture. A second end is refused, and
     * changes nothing.
     *
     * @param mode one of the {@code END_} constants; any other value means the one used last
     * @param angleHw by how many degrees the camera has turned from the first frame to the last, if the
     *     application's sensors tell it; turning back counts against it. 0 if they do not
     */
    public static native int nativeEnd(long obj, int mode, double angleHw);

    /** How {@link #nativeEnd} went: one of the {@code ENDED_} constants; 0 before the first end. */
    public static native int nativeGetEndStatus(long obj);

    /**
     * Stops the threads and gives the capture's memory back. The result stays, and so does the end status.
     *
     * @return {@link #ERROR_FATAL} for a capture that was started and not ended; it is finished all the same
     */
    public static native int nativeFinish(long obj);

    // ------------------------------------------------------------------------------------------- settings
    // From nativeInitialize on. Each tells its value at first; set those marked * before nativeStart.

    /** 8 *: motion and seams are searched on frames that are smaller by this factor. */
    public static native int nativeSetShrinkRatio(long obj, double ratio);

    /** 0 *; 1: motion is measured on the full frames, which is finer and slower. */
    public static native int nativeSetMotionDetectionMode(long obj, int mode);

    /** 1 *: at 1.01, turns are measured 2 to 3 % larger. */
    public static native int nativeSetAovGain(long obj, double gain);

    /** 1: a factor on the measured rotations. */
    public static native int nativeSetRotationRatio(long obj, double ratio);

    /** 0.95: how much of the camera's roll is kept from one frame to the next. */
    public static native int nativeSetZrotationCoeff(long obj, double coefficient);

    /**
     * All 0 *: the lens. What a frame shows at the radius r, which is 1 at its corner, belongs at r (1 + k1
     * r^2 + k2 r^4 + k3 r^6 + k4 r^8). The angles of view are then those without the distortion. Best with
     * motion detection mode 1.
     */
    public static native int nativeSetDistortionCorrectionParam(
            long obj, double k1, double k2, double k3, double k4);

    /** 1: the least degrees between two frames that are drawn. */
    public static native int nativeSetDrawThreshold(long obj, double degrees);

    /** 32400 *: the pixels that a seam is searched on. */
    public static native int nativeSetCalcseamPixnum(long obj, int pixels);

    /** 0.6: the part of a frame that its seam may use. */
    public static native int nativeSetSeamsearchRatio(long obj, double ratio);

    /** 0; 1: frames are bent to fit at their seams. */
    public static native int nativeSetUseDeform(long obj, int use);

    /** 0; 1: the brightness of the frames is evened out. */
    public static native int nativeSetUseLuminanceCorrection(long obj, int use);

    /** 0: a part of a sphere; 1: in perspective across the sweep; 2: the same with the lens. */
    public static native int nativeSetProjectionMode(long obj, int mode);

    /** 0: the strength of the noise reduction at the end. */
    public static native int nativeSetNoiseReductionParam(long obj, int strength);

    /** 512: the strength of the sharpening at the end; 0 for none. */
    public static native int nativeSetUnsharpStrength(long obj, int strength);

    /** {@link #SENSOR_UNUSED}, or another of the {@code SENSOR_} constants. */
    public static native int nativeSetSensorUseMode(long obj, int mode);

    /**
     * Changes how the next frames are taken from their buffers, but not how the engine reads them, which
     * stays as {@link #nativeInitialize} was told. An ordinary capture has no use for it.
     *
     * @return {@link #ERROR_UNSUPPORTED} for a name that is not known; every frame is refused from then on
     */
    public static native int nativeSetImageFormat(long obj, String format);

    // -------------------------------------------------------------------------------------------- sensors
    // Between nativeStart and nativeEnd, before the frame that they lead up to. Events newer than the frame
    // belong to the next one. Hand over new events only: the last one again would say that the phone stood
    // still.
    //
    // The axes are Android's, for a camera on the back whose SENSOR_ORIENTATION is 90. At 270, hand over -x,
    // -y, z of the gyroscope and of gravity, and y, -x, w of the rotation vector, whose w is -z then.

    /** @param events {@link GyroscopeEvent}s in the order of their times; there may be none */
    public static native int nativeSetGyroscopeData(long obj, Object[] events);

    /**
     * For a phone without a gyroscope: once there are gyroscope events, it does nothing.
     *
     * @param v the latest x, y and z of the rotation-vector sensor; negated if its w is below 0
     */
    public static native int nativeSetRotationVector(long obj, double[] v);

    /**
     * Before the first frame, the values of the gravity sensor: a sweep that looks up or down then stays
     * level. It acts only with an output rotation of 90.
     */
    public static native int nativeSetInitialRotationByGravity(long obj, double gx, double gy, double gz);

    // --------------------------------------------------------------------------------------------- frames
    // Neighbouring frames have to share five sixths of what they show. Where a frame's width or height is
    // odd, its planes have to be those of the next even size. Frames that fall outside the canvas, because it
    // is full or the camera has strayed or goes the wrong way, are taken with OK and add nothing: watch their
    // centre.

    /**
     * Adds a frame from the three planes of a camera's {@code Image} of the format {@code YUV_420_888},
     * without copying it. The buffers are taken as they come, ending with their last sample.
     *
     * <p>Chroma with a pixel stride of 1 is {@link #YUV420_PLANAR}. With 2, the two buffers show the same
     * pairs: {@link #YVU420_SEMIPLANAR} where V's begins one byte before U's, as on most devices, and
     * {@link #YUV420_SEMIPLANAR} where U's comes first. A camera's frame in the other order than the capture
     * was told is refused with {@link #ERROR_ARGUMENT}. {@link #nativeRenderByteBuffer} packs either.
     *
     * @param chroma1 U
     * @param chroma2 V
     * @param dumpPath null, or a file for the frame, as {@link #nativeSaveYuv} writes it
     * @param centre null, or room for x and y of the frame's centre on the canvas, which is upright and has
     *     the size of {@link #nativeGetOutputSize}: how far the sweep has come. Until the direction is known
     *     there is none, and the result is {@link #ERROR_GENERAL} although the frame was taken.
     * @return {@link #STOP_CAPTURING} at most once. Frames after that, and after the end, are passed over
     *     with {@link #OK}; but after the end there is no centre, and asking for it gives
     *     {@link #ERROR_STATE}.
     */
    public static native int nativeAttachYuv(
            long obj, ByteBuffer luma, ByteBuffer chroma1, ByteBuffer chroma2, int lumaStride,
            int chroma1Stride, int chroma2Stride, int unused1, int unused2, int unused3, String dumpPath,
            double[] centre);

    /**
     * Adds a frame whose planes follow each other without padding, as {@code onPreviewFrame} gets it. This
     * one never answers {@link #STOP_CAPTURING}: the frames from there on are passed over in silence.
     */
    public static native int nativeAttach(long obj, byte[] frame);

    /**
     * The direction as of the last frame. It is known once it is one of the four from {@link #SWEEP_UP} on.
     *
     * @param dir receives the {@code SWEEP_} constant
     */
    public static native int nativeGetDirection(long obj, int[] dir);

    /**
     * The size of the canvas, which comes with the first frame whose direction is known.
     *
     * @param size receives the width and the height; zeros until then
     */
    public static native int nativeGetOutputSize(long obj, int[] size);

    // ----------------------------------------------------------------------------------- what the user sees

    /**
     * Begins a small picture of the panorama so far, transparent at first. The whole length of the canvas is
     * fitted into it.
     *
     * @return {@link #ERROR_STATE} before the first frame, although the preview is set
     */
    public static native int nativeSetPreviewImage(long obj, int width, int height);

    /**
     * Paints the last frame into that picture, so call it after every one, and copies the picture to the top
     * left of the bitmap, as far as both reach. A pixel's bytes are red, green, blue and alpha.
     *
     * @return {@link #ERROR_UNSUPPORTED} when no preview was set
     */
    public static native int nativeUpdatePreviewImage(long obj, Object bitmap);

    /**
     * Fills a bitmap with a semi-planar frame, resized if it does not fit. It needs no capture.
     *
     * <p>A pixel is the number 0xAARRGGBB, so its first byte is <em>blue</em>, where Android's bitmaps have
     * red: draw the bitmap through a {@code ColorMatrix} that exchanges the two.
     *
     * @param yuv width x height luma bytes, and whole chroma pairs after them
     * @param rotation degrees clockwise: 90, 180 or 270; anything else is 0
     * @param chromaOrder {@link #CHROMA_U_FIRST} or {@link #CHROMA_V_FIRST}
     */
    public static native int nativeYuv2Bitmap8888(
            byte[] yuv, int width, int height, Object bitmap, int rotation, int chromaOrder);

    // ---------------------------------------------------------------------------------------- the picture

    /**
     * After the end: the largest part of the canvas that has no gaps.
     *
     * @param rect receives left, top, right and bottom, all even, the last two exclusive
     */
    public static native int nativeGetClippingRect(long obj, int[] rect);

    /**
     * Cuts out the picture to save. Of the rectangle the part counts that lies on the canvas, between even
     * rows and columns.
     *
     * @return {@link #ERROR_ARGUMENT} when that is nothing; {@link #ERROR_STATE} when there is no canvas,
     *     because the camera never moved
     */
    public static native int nativeCreateOutputImage(long obj, int left, int top, int right, int bottom);

    /**
     * Copies such a part of the canvas, in the output format. What is to be saved does not change.
     *
     * @param out room for width x height x 3 / 2 bytes
     */
    public static native int nativeGetOutputImage(
            long obj, byte[] out, int left, int top, int right, int bottom);

    /**
     * Copies nothing; {@link #nativeGetOutputImage} gives the pixels.
     *
     * @return {@link #ERROR_UNSUPPORTED} while the capture has no input format
     */
    public static native int nativeGetImage(long obj, byte[] buf);

    /** Copies nothing either, with the same results. */
    public static native int nativeGetRotatedSmallImage(long obj, byte[] buf);

    // --------------------------------------------------------------------------------------------- saving

    /**
     * Saves the cut-out as a JPEG file with EXIF data and a thumbnail, before {@link #nativeFinish}. After
     * {@link #END_CLOSE_LOOP} the file also gets the GPano packet, which makes viewers show it as a panorama.
     *
     * @param path the file, or null to write to {@code fd}
     * @param fd an open descriptor, as from {@code ParcelFileDescriptor.getFd()}; it may be a pipe. The
     *     picture is written from where it stands, and it stays the application's to close.
     * @param firstDate when the sweep began, for the packet, such as "2024-05-17T18:30:00Z"
     * @param lastDate when it ended
     * @param is360 with a packet: the picture is saved in the middle of the whole sphere, which is black
     *     elsewhere
     * @param info a {@link GalleryInfo} that receives the packet's figures; zeros when there is none
     * @param fillBlank reserved for filling that black around a loop; it stays black
     * @param forceAddXmp the packet is written after every kind of end
     * @return {@link #ERROR_STATE} when nothing was cut out; no file is touched then. After
     *     {@link #ERROR_FILE} the file may be cut short, and the save can be tried again.
     */
    public static native int nativeSavePanorama360(
            long obj, long unused, String path, int fd, String firstDate, String lastDate, boolean is360,
            Object info, boolean fillBlank, boolean forceAddXmp);

    /**
     * Before {@link #nativeFinish}: keeps in the result what {@link #nativeSavePanorama360Delay} will need of
     * the capture, which is the packet and, with {@code is360}, room for the sphere. The arguments are those
     * of {@link #nativeSavePanorama360}. After any end but {@link #END_CLOSE_LOOP} it does nothing.
     *
     * <p>The packet describes the cut-out, or the clipping rectangle while there is none. A later cut-out of
     * another size voids it; prepare again then.
     */
    public static native int nativePreparePanorama360(
            long obj, long unused, String firstDate, String lastDate, boolean is360, Object info);

    /**
     * Saves the cut-out from the result alone, with what was prepared, at any time and as often as wanted.
     *
     * @param useWdr tone-maps the picture first, on the GPU: shadows are opened up, and highlights held back.
     *     If that fails, as for a picture wider than the GPU's textures, it is saved as it is, and the
     *     failure's code is in the result all the same: the code does not tell then whether a file was
     *     written. The two ends of a loop are mapped each by itself, which can leave a faint edge where they
     *     meet.
     * @param endStatus what {@link #nativeGetEndStatus} has told
     * @see #nativeSavePanorama360
     */
    public static native int nativeSavePanorama360Delay(
            long outInfo, String path, int fd, boolean useWdr, int endStatus, boolean fillBlank);

    // ---------------------------------------------------------------------------------- around the capture

    /**
     * By what factor the exposure should change for the middle of a frame to be middle grey. Only the luma is
     * read.
     *
     * @param gain receives the factor, 1/16 to 16
     * @return {@link #ERROR_UNSUPPORTED}, with a factor of 1, for a format that is not one of the three
     */
    public static native int nativeGetGain(
            ByteBuffer luma, ByteBuffer chroma1, ByteBuffer chroma2, int lumaStride, int chroma1Stride,
            int chroma2Stride, int unused1, int unused2, int unused3, String format, int width, int height,
            double[] gain);

    /**
     * Packs the planes of a semi-planar camera frame into one buffer, without their padding. The pairs come
     * out with <em>U first</em> for both formats, as {@link #YUV420_SEMIPLANAR}: with that format they are
     * copied as they lie, and with {@link #YVU420_SEMIPLANAR} they are put together from the two buffers,
     * however those lie.
     *
     * @param dst room for width x height x 3 / 2 bytes
     * @return that number, not a code; 0 for a wrong argument, and for any other format, of which only the
     *     luma is copied
     */
    public static native int nativeRenderByteBuffer(
            ByteBuffer dst, ByteBuffer luma, ByteBuffer chroma1, ByteBuffer chroma2, int lumaStride,
            int chromaStride, int unused1, int unused2, int unused3, int unused4, String format, int width,
            int height);

    /**
     * For finding faults, from {@link #nativeStart} on: writes a frame as a raw file, in the capture's input
     * format and without padding. A file that cannot be written is passed over in silence.
     */
    public static native int nativeSaveYuv(
            long obj, ByteBuffer luma, ByteBuffer chroma1, ByteBuffer chroma2, int lumaStride,
            int chroma1Stride, int chroma2Stride, int unused1, int unused2, int unused3, String path);

    /**
     * For finding faults, after the end: writes how many frames were taken and drawn and how far they lay
     * apart, and then {@code text} unless that is null. A file that cannot be written is passed over in
     * silence.
     */
    public static native int nativeSaveLog(long obj, String path, String text);
}
