/* The automation class Kalvexor: the library as an object whose members can also be called by name.
 *
 *     IKalvexor* kalvexor = nullptr;
 *     CreateFromProgID("KalvexAPI.Kalvexor", IID_IKalvexor, (void**)&kalvexor);   // kalvexclasses.h
 *     BSTR path = SysAllocString(u"in.pdf");
 *     VARIANT_BOOL isOpen = VARIANT_FALSE;
 *     kalvexor->Open(path, nullptr, &isOpen);
 *     SysFreeString(path);
 *     kalvexor->Release();
 *
 * A method that fails in its work still answers S_OK, with VARIANT_FALSE as its result; ErrorCode tells why.
 * GetPdf needs a VARIANT that is initialized, and leaves it empty when nothing was saved in memory. One
 * thread at a time may use an object. These declarations need C++17. */
#ifndef KALVEXOR_H
#define KALVEXOR_H

#include "kalvex.h"
#include "kalvexcom.h"

namespace KALVEXAPILib {

enum TPDFFontType : std::int32_t { eFontType1 = 1, eFontTrueType = 2, eFontCFF = 4, eFontType3 = 8 };

inline constexpr IID IID_IKalvexor = {
    0xFFBA3A5F, 0x1EAC, 0x49D4, {0xBF, 0x84, 0x33, 0xCF, 0x29, 0xE8, 0x12, 0xA7}};
inline constexpr CLSID CLSID_Kalvexor = {
    0x07A0779F, 0xAEE9, 0x43BE, {0xA4, 0x9B, 0x34, 0x08, 0x46, 0x71, 0xB6, 0xD0}};

/* Properties have functions get_Name(Type* pVal) and put_Name(Type value), methods those of their own name.
 * The number of a member is id_Name. */
struct IKalvexor : IDispatch {
#define KALVEX_METHOD(id, Name, required, ...)                                                               \
    static constexpr DISPID id_##Name = id;                                                                  \
    virtual HRESULT Name(__VA_ARGS__) = 0;
#define KALVEX_GET(id, Name, Type)                                                                           \
    static constexpr DISPID id_##Name = id;                                                                  \
    virtual HRESULT get_##Name(Type* pVal) = 0;
#define KALVEX_PUT(id, Name, Type)                                                                           \
    static constexpr DISPID id_##Name = id;                                                                  \
    virtual HRESULT put_##Name(Type value) = 0;
#define KALVEX_PROPERTY(id, Name, Type)                                                                      \
    KALVEX_GET(id, Name, Type)                                                                               \
    virtual HRESULT put_##Name(Type value) = 0;
#include "kalvexmembers.inc"
#undef KALVEX_METHOD
#undef KALVEX_GET
#undef KALVEX_PUT
#undef KALVEX_PROPERTY

protected:
    ~IKalvexor() = default;
};

extern "C" {

/* For IID_IClassFactory of CLSID_Kalvexor. */
KALVEX_API HRESULT DllGetClassObject(const CLSID& classID, const IID& iid, void** object);
/* S_OK when no object or lock is left, else S_FALSE. */
KALVEX_API HRESULT DllCanUnloadNow();
/* Enter this library into the user's file of classes, and take it out. */
KALVEX_API HRESULT DllRegisterServer();
KALVEX_API HRESULT DllUnregisterServer();
}

} // namespace KALVEXAPILib

#endif
