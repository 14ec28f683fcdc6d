/*
 * Tells whether a word is one of a fixed set of PostScript names, by binary search in a sorted
 * table. The table holds more than executable operators: dictionaries such as "systemdict" and
 * constants such as "true" and "null" count as well. The order of the table is checked while
 * compiling, and the search relies on it. There is no state to set up.
 */
#include "pdf/content/postscript/operatornames.h"

#include <algorithm>

namespace PS {
namespace {

// In the order of their bytes.
constexpr std::string_view kOperators[] = {
    "FontDirectory", "GlobalFontDirectory", "ISOLatin1Encoding", "StandardEncoding", "UserObjects", "abs",
    "add", "aload", "anchorsearch", "and", "arc", "arcn", "arct", "arcto", "array", "ashow", "astore", "atan",
    "awidthshow", "begin", "bind", "bitshift", "bytesavailable", "cachestatus", "ceiling", "charpath",
    "clear", "cleardictstack", "cleartomark", "clip", "clippath", "cliprestore", "clipsave", "closefile",
    "closepath", "colorimage", "composefont", "concat", "concatmatrix", "copy", "copypage", "cos", "count",
    "countdictstack", "countexecstack", "counttomark", "cshow", "currentblackgeneration",
    "currentcacheparams", "currentcmykcolor", "currentcolor", "currentcolorrendering", "currentcolorscreen",
    "currentcolorspace", "currentcolortransfer", "currentdash", "currentdevparams", "currentdict",
    "currentfile", "currentflat", "currentfont", "currentglobal", "currentgray", "currentgstate",
    "currenthalftone", "currenthsbcolor", "currentlinecap", "currentlinejoin", "currentlinewidth",
    "currentmatrix", "currentmiterlimit", "currentobjectformat", "currentoverprint", "currentpacking",
    "currentpagedevice", "currentpoint", "currentrgbcolor", "currentscreen", "currentsmoothness",
    "currentstrokeadjust", "currentsystemparams", "currenttransfer", "currentundercolorremoval", "curveto",
    "cvi", "cvlit", "cvn", "cvr", "cvrs", "cvs", "cvx", "def", "defaultmatrix", "definefont",
    "defineresource", "defineuserobject", "deletefile", "dict", "dictstack", "div", "dtransform", "dup",
    "echo", "end", "eoclip", "eofill", "eq", "erasepage", "errordict", "exch", "exec", "execform",
    "execstack", "execuserobject", "executeonly", "executive", "exit", "exp", "false", "file",
    "filenameforall", "fileposition", "fill", "filter", "findcolorrendering", "findencoding", "findfont",
    "findresource", "flattenpath", "floor", "flush", "flushfile", "for", "forall", "gcheck", "ge", "get",
    "getinterval", "globaldict", "glyphshow", "grestore", "grestoreall", "gsave", "gstate", "gt",
    "identmatrix", "idiv", "idtransform", "if", "ifelse", "image", "imagemask", "index", "ineofill",
    "ineoufill", "infill", "initclip", "initgraphics", "initmatrix", "instroke", "inufill", "inustroke",
    "invertmatrix", "itransform", "known", "kshow", "languagelevel", "le", "length", "lineto", "ln", "load",
    "log", "loop", "lt", "makefont", "makepattern", "mark", "matrix", "maxlength", "mod", "moveto", "mul",
    "ne", "neg", "newpath", "noaccess", "not", "null", "nulldevice", "or", "packedarray", "pathbbox",
    "pathforall", "pop", "print", "printobject", "product", "prompt", "pstack", "put", "putinterval", "quit",
    "rand", "rcheck", "rcurveto", "read", "readhexstring", "readline", "readonly", "readstring", "realtime",
    "rectclip", "rectfill", "rectstroke", "renamefile", "repeat", "resetfile", "resourceforall",
    "resourcestatus", "restore", "reversepath", "revision", "rlineto", "rmoveto", "roll", "rootfont",
    "rotate", "round", "rrand", "run", "save", "scale", "scalefont", "search", "selectfont", "serialnumber",
    "setblackgeneration", "setbox", "setcachedevice", "setcachedevice2", "setcachelimit", "setcacheparams",
    "setcharwidth", "setcmykcolor", "setcolor", "setcolorrendering", "setcolorscreen", "setcolorspace",
    "setcolortransfer", "setdash", "setdevparams", "setfileposition", "setflat", "setfont", "setglobal",
    "setgray", "setgstate", "sethalftone", "sethsbcolor", "setlinecap", "setlinejoin", "setlinewidth",
    "setmatrix", "setmiterlimit", "setobjectformat", "setoverprint", "setpacking", "setpagedevice",
    "setpattern", "setrgbcolor", "setscreen", "setsmoothness", "setstrokeadjust", "setsystemparams",
    "settransfer", "setucacheparams", "setundercolorremoval", "setvmreclaim", "shfill", "show", "showpage",
    "sin", "sqrt", "srand", "stack", "start", "startjob", "status", "statusdict", "stop", "stopped", "store",
    "string", "stringwidth", "stroke", "strokepath", "sub", "systemdict", "token", "transform", "translate",
    "true", "truncate", "type", "uappend", "ucache", "ucachestatus", "ueofill", "ufill", "undef",
    "undefinefont", "undefineresource", "undefineuserobject", "upath", "userdict", "usertime", "ustroke",
    "ustrokepath", "version", "vmreclaim", "vmstatus", "wcheck", "where", "widthshow", "write",
    "writehexstring", "writeobject", "writestring", "xcheck", "xor", "xshow", "yshow",
};
// The binary search needs this order and would miss names without it, so a name inserted in the
// wrong place stops the build. Capitals come before small letters, which puts "UserObjects" in
// front of "abs", and a name comes before its own extensions, as "arc" does before "arcn". Equal
// neighbours would pass, but wouldn't change an answer either.
static_assert(std::ranges::is_sorted(kOperators));

} // namespace

// The whole name must match, with its case: "moveto" is found, "Moveto" and "move" are not. It is
// expected without a leading slash, since "/moveto" is a different string. An empty name gives
// false, as do words that aren't listed, such as "[" and "<<".
bool IsOperatorName(std::string_view name) {
    // Compares bytes as unsigned values, the same order that the assertion checks. For "arcs" the
    // search ends at "arct", the first entry not below it; as the two differ, the answer is false.
    // Only views are compared, so nothing is copied, and the caller's characters need to live no
    // longer than the call.
    return std::ranges::binary_search(kOperators, name);
}

} // namespace PS
