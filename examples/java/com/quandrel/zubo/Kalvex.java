package com.quandrel.zubo;

/**
 * Kalvex makes PDF files smaller. An object holds the options and at most one open document; one thread at a time
 * may use it. What each method does stands in kalvex.h, at the function of the same name.
 *
 * <p>Call {@link #initialize} once, then {@link #createObject} on each object before its first use and
 * {@link #destroyObject} after its last. Whatever fails answers false, 0 or null; {@link #getErrorCode} tells why.
 */
public class Kalvex {
    static {
        System.loadLibrary("kalvex");
    }

    /** The version that this class goes with. */
    public static final String VERSION = "4.9.25.1";

    private long _handle; // belongs to the library

    /** Throws when this class and the library are of different versions. */
    public static native void initialize(String version) throws Exception;
    /** Null when there is no memory. */
    public static native String getProductVersion();
    public static native boolean setCMSEngine(String name);
    public static native boolean linearizeFile(String inPath, String password, String outPath, String userPassword,
            String ownerPassword, int permissions);

    /** Throws when there is no memory. A document that was open is closed. */
    public native boolean createObject() throws Exception;
    public native boolean destroyObject();

    public native boolean open(String path, String password);
    public native boolean openMem(byte[] data, String password);
    public native boolean close();
    /** Permissions of -1 and no passwords leave the document unprotected. */
    public native boolean saveAs(String path, String userPassword, String ownerPassword, int permissions);
    public native boolean saveInMemory();
    /** Null when nothing was saved in memory since the last call, or when it is too big for an array. */
    public native byte[] getPdf();
    public native int getPageCount();
    public native int getErrorCode();
    public native boolean listFonts(String fileName);
    public native boolean listImages(String fileName);
    public native boolean renameFont(String fontName, String newName);
    public native boolean unembedFont(String fontName);
    public native boolean setInfoEntry(String key, String value);
    public native boolean setVersion(String version);

    public native void setProfile(int profile);
    public native int getBitonalCompression();
    public native void setBitonalCompression(int value);
    public native int getBitonalCompressions();
    public native void setBitonalCompressions(int value);
    public native float getBitonalResolutionDPI();
    public native void setBitonalResolutionDPI(float value);
    public native float getBitonalThresholdDPI();
    public native void setBitonalThresholdDPI(float value);
    public native boolean getClipImages();
    public native void setClipImages(boolean value);
    public native int getColorCompression();
    public native void setColorCompression(int value);
    public native int getColorConversion();
    public native void setColorConversion(int value);
    public native float getColorResolutionDPI();
    public native void setColorResolutionDPI(float value);
    public native float getColorThresholdDPI();
    public native void setColorThresholdDPI(float value);
    public native int getContinuousCompressions();
    public native void setContinuousCompressions(int value);
    public native boolean getConvertToCFF();
    public native void setConvertToCFF(boolean value);
    public native int getDitheringMode();
    public native void setDitheringMode(int value);
    public native boolean getExtractFonts();
    public native void setExtractFonts(boolean value);
    public native boolean getExtractImages();
    public native void setExtractImages(boolean value);
    public native boolean getFlattenSignatureFields();
    public native void setFlattenSignatureFields(boolean value);
    public native boolean getForceCompressionTypes();
    public native void setForceCompressionTypes(boolean value);
    public native boolean getForceRecompression();
    public native void setForceRecompression(boolean value);
    public native int getImageQuality();
    public native void setImageQuality(int value);
    public native boolean getImageStratConserv();
    public native void setImageStratConserv(boolean value);
    public native int getIndexedCompressions();
    public native void setIndexedCompressions(int value);
    public native boolean getLinearize();
    public native void setLinearize(boolean value);
    public native boolean getMergeEmbeddedFonts();
    public native void setMergeEmbeddedFonts(boolean value);
    public native int getMonochromeCompression();
    public native void setMonochromeCompression(int value);
    public native float getMonochromeResolutionDPI();
    public native void setMonochromeResolutionDPI(float value);
    public native float getMonochromeThresholdDPI();
    public native void setMonochromeThresholdDPI(float value);
    public native int getMrcLayerCompression();
    public native void setMrcLayerCompression(int value);
    public native int getMrcLayerQuality();
    public native void setMrcLayerQuality(int value);
    public native float getMrcLayerResolutionDPI();
    public native void setMrcLayerResolutionDPI(float value);
    public native int getMrcMaskCompression();
    public native void setMrcMaskCompression(int value);
    public native int getMrcPictCompression();
    public native void setMrcPictCompression(int value);
    public native boolean getMrcRecognizePictures();
    public native void setMrcRecognizePictures(boolean value);
    public native boolean getOptimizeResources();
    public native void setOptimizeResources(boolean value);
    public native boolean getReduceColorComplexity();
    public native void setReduceColorComplexity(boolean value);
    public native boolean getRemoveImages();
    public native void setRemoveImages(boolean value);
    public native boolean getRemoveNonSymbolicFonts();
    public native void setRemoveNonSymbolicFonts(boolean value);
    public native boolean getRemoveReduntantObjects();
    public native void setRemoveRedundantObjects(boolean value);
    public native boolean getRemoveStandardFonts();
    public native void setRemoveStandardFonts(boolean value);
    public native float getResolutionDPI();
    public native void setResolutionDPI(float value);
    public native int getStrip();
    public native void setStrip(int value);
    public native boolean getSubsetFonts();
    public native void setSubsetFonts(boolean value);
    public native float getThresholdDPI();
    public native void setThresholdDPI(float value);
}
