package com.quandrel.zubo;

/** A class that can't carry a handle: only createObject may throw. */
class Kalvex {
    native boolean createObject() throws Exception;
    native boolean destroyObject();
    native int getErrorCode();
    native boolean open(String path, String password);

    public static void main(String[] arguments) throws Exception {
        System.loadLibrary("kalvex");
        Kalvex kalvex = new Kalvex();
        if (kalvex.open("x", null) || kalvex.getErrorCode() != 0 || kalvex.destroyObject())
            throw new Exception("something came from nothing");
        try {
            kalvex.createObject();
        } catch (Exception exception) {
            if (exception.getMessage().equals("The initialization fails.")) return;
        }
        throw new Exception("createObject didn't throw");
    }
}
