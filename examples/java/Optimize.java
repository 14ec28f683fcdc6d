import com.quandrel.zubo.Kalvex;

import java.nio.file.Files;
import java.nio.file.Path;

/** Writes a smaller copy of a PDF and tells what was in it: java Optimize IN.pdf OUT.pdf */
public class Optimize {
    private static final int WEB = 1; // a profile

    public static void main(String[] arguments) throws Exception {
        if (arguments.length != 2) {
            System.err.println("usage: Optimize IN.pdf OUT.pdf");
            System.exit(2);
        }
        Kalvex.initialize(Kalvex.VERSION);
        Kalvex kalvex = new Kalvex();
        kalvex.createObject();
        try {
            optimize(kalvex, arguments[0], arguments[1]);
        } finally {
            kalvex.destroyObject();
        }
    }

    private static void optimize(Kalvex kalvex, String in, String out) throws Exception {
        kalvex.setProfile(WEB);
        kalvex.setImageQuality(60);
        if (!kalvex.open(in, null)) fail(kalvex, in);
        System.out.println(kalvex.getPageCount() + " pages, with these fonts:");
        kalvex.listFonts(null);
        if (!kalvex.saveAs(out, null, null, -1)) fail(kalvex, out);
        System.out.println(Files.size(Path.of(in)) + " -> " + Files.size(Path.of(out)) + " bytes");

        // The same for a program that never writes files.
        if (!kalvex.saveInMemory()) fail(kalvex, in);
        System.out.println(kalvex.getPdf().length + " bytes in memory");
    }

    private static void fail(Kalvex kalvex, String path) throws Exception {
        throw new Exception(String.format("%s: 0x%08X", path, kalvex.getErrorCode()));
    }
}
