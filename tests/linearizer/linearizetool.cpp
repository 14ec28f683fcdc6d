// Linearizes files from the command line, so that other programs can judge them:
//
//     linearizetool IN OUT [INPUT-PASSWORD [USER-PASSWORD [OWNER-PASSWORD [PERMISSIONS [KEY-BITS]]]]]
//
// Ends with 1 and says why when there is no output.
#include "base/encoding.h"
#include "base/unicode.h"
#include "linearizer/linearizer.h"
#include "tests/toolsupport.h"

#include <cstdio>
#include <cstdlib>

int main(int count, char** arguments) {
    if (count < 3) return 2;
    const auto get = [&](int index) { return index < count ? arguments[index] : ""; };
    const auto getPassword = [&](int index) { return BSE::EncodeTextString(BSE::ToUtf16(get(index))); };
    PDL::PDProtection protection{getPassword(4), getPassword(5), -1, 128};
    if (count > 6) protection.permissions = std::atoi(arguments[6]);
    if (count > 7) protection.keyBits = std::atoi(arguments[7]);
    CErrorPrinter errors;
    return PDL::LinearizeFile(BSE::ToUtf16(arguments[1]), getPassword(3), BSE::ToUtf16(arguments[2]),
                              protection, &errors)
               ? 0
               : 1;
}
