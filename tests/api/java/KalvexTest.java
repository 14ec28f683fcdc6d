import com.quandrel.zubo.Kalvex;

import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.concurrent.Callable;

/** The library from Java. The program ends with an exception at the first thing that is wrong. */
public class KalvexTest {
    /** Inherits the field that carries the handle. */
    static class Derived extends Kalvex {}

    private static final int FILEOPEN = 0x80410101;

    public static void main(String[] arguments) throws Exception {
        checkVersions();
        checkDocuments();
        checkObjectsWithoutHandle();
        checkOptions();
        checkMemory();
    }

    private static void checkVersions() throws Exception {
        String start = "The library version 4.9.25.1 doesn't match with the java interface version ";
        for (String version : new String[] {"4.8.25.1", "5.9", "4", "", null, "Ж".repeat(100)}) {
            String message = getMessage(() -> { Kalvex.initialize(version); return null; });
            String expected = start + version + ".";
            check(expected.startsWith(message) && message.length() >= Math.min(expected.length(), 100), message);
        }
        check(Kalvex.getProductVersion().equals("4.9.25.1"), "initialized in spite of the exception");
        Kalvex.initialize("4.9.0.0");
    }

    private static void checkDocuments() throws Exception {
        Path folder = Files.createTempDirectory("kalvex");
        String out = folder.resolve("außen Ж.pdf").toString();
        Kalvex kalvex = new Derived();
        kalvex.createObject();

        check(!kalvex.open(null, null) && kalvex.getErrorCode() == FILEOPEN, "no path");
        check(!kalvex.openMem(null, null) && kalvex.getErrorCode() == FILEOPEN, "no array leaves the code alone");
        byte[] data = makePdf();
        check(kalvex.openMem(data, null), "open");
        Arrays.fill(data, (byte) 0); // the library has a copy
        check(kalvex.getPageCount() == 1, "pages");
        check(kalvex.setInfoEntry("Title", "Ž") && !kalvex.setInfoEntry("Title", null), "entries");

        check(kalvex.saveAs(out, "user", "Ж", -1) == false && kalvex.saveAs(out, "user", "owner", 4), "save");
        check(!kalvex.saveAs(out + "\0.pdf", null, null, -1), "another file");
        check(kalvex.saveInMemory(), "save in memory");
        byte[] pdf = kalvex.getPdf();
        check(new String(pdf, StandardCharsets.ISO_8859_1).endsWith("%%EOF\n"), "the whole document");
        check(kalvex.getPdf() == null, "fetched once");
        check(!kalvex.open(out + "\0.pdf", "owner") && kalvex.getPageCount() == 0, "nor the one before");
        check(kalvex.openMem(pdf, null) && !kalvex.open(out, null) && kalvex.open(out, "owner"), "read again");
        String list = folder.resolve("fonts.csv").toString();
        check(kalvex.listFonts(list) && Files.readString(Path.of(list)).startsWith("FontName"), "fonts");

        kalvex.createObject();
        check(kalvex.getPageCount() == 0, "a new handle in place of the old one");
        check(kalvex.destroyObject() && !kalvex.destroyObject(), "destroyed once");
        check(Kalvex.linearizeFile(out, "owner", folder.resolve("l.pdf").toString(), null, null, -1), "linearize");
        try (var files = Files.newDirectoryStream(folder)) {
            for (Path file : files) Files.delete(file);
        }
        Files.delete(folder);
    }

    private static void checkObjectsWithoutHandle() throws Exception {
        Kalvex kalvex = new Kalvex();
        kalvex.setProfile(1);
        check(!kalvex.openMem(makePdf(), null) && !kalvex.saveInMemory() && kalvex.getPdf() == null
                && !kalvex.close() && kalvex.getErrorCode() == 0 && kalvex.getResolutionDPI() == 0, "no handle");
    }

    /** One of each kind; all go the same way. */
    private static void checkOptions() throws Exception {
        Kalvex kalvex = new Kalvex();
        kalvex.createObject();
        kalvex.setRemoveRedundantObjects(true);
        kalvex.setMonochromeCompression(8);
        kalvex.setThresholdDPI(72.5f);
        kalvex.setStrip(-7);
        check(kalvex.getRemoveReduntantObjects() && !kalvex.getSubsetFonts() && kalvex.getColorCompression() == 8
                && kalvex.getBitonalThresholdDPI() == 72.5f && kalvex.getStrip() == -7, "options");
        kalvex.destroyObject();
    }

    private static void checkMemory() throws Exception {
        run(1000);
        long before = getResidentKilobytes();
        run(10000);
        long growth = getResidentKilobytes() - before;
        check(growth < 20000 || System.getenv("ASAN_OPTIONS") != null, "grown by " + growth + " KB");
    }

    private static void run(int rounds) throws Exception {
        byte[] data = makePdf();
        for (int i = 0; i < rounds; ++i) {
            Kalvex kalvex = new Kalvex();
            kalvex.createObject();
            check(kalvex.openMem(data, "x") && kalvex.saveInMemory() && kalvex.getPdf() != null, "round");
            kalvex.destroyObject();
        }
    }

    private static long getResidentKilobytes() throws Exception {
        for (String line : Files.readAllLines(Path.of("/proc/self/status")))
            if (line.startsWith("VmRSS:")) return Long.parseLong(line.replaceAll("[^0-9]", ""));
        throw new Exception("no VmRSS");
    }

    /** One empty page. Its length makes a leaked copy show. */
    private static byte[] makePdf() {
        String pdf = "%PDF-1.4\n";
        String table = "0000000000 65535 f \n";
        String[] objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
            "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
            "<</Length 9999>>stream\n" + "%".repeat(9999) + "\nendstream"};
        for (int i = 0; i < objects.length; ++i) {
            table += String.format("%010d 00000 n \n", pdf.length());
            pdf += (i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
        }
        return (pdf + "xref\n0 5\n" + table + "trailer\n<</Root 1 0 R/Size 5>>\nstartxref\n" + pdf.length()
                + "\n%%EOF\n").getBytes(StandardCharsets.ISO_8859_1);
    }

    private static String getMessage(Callable<Void> call) {
        try {
            call.call();
        } catch (Exception exception) {
            return exception.getMessage();
        }
        return "nothing thrown";
    }

    private static void check(boolean isRight, String what) throws Exception {
        if (!isRight) throw new Exception(what);
    }
}
