/* What a program needs of COM to use the automation class of kalvexor.h: the basic interfaces, strings,
 * variants and arrays of bytes, with the names and the layout that they have everywhere. All functions are
 * inline, so host and library need nothing from each other; both free what the other has allocated. */
#ifndef KALVEXCOM_H
#define KALVEXCOM_H

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace KALVEXAPILib {

using WORD = std::uint16_t;
using UINT = std::uint32_t;
using LONG = std::int32_t;
using ULONG = std::uint32_t;
using LCID = std::uint32_t;
using DISPID = std::int32_t;

/* ---- Results: negative ones are failures ---- */

using HRESULT = std::int32_t;
constexpr HRESULT MakeFailure(std::uint32_t code) {
    return static_cast<HRESULT>(code);
}

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = MakeFailure(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = MakeFailure(0x80004002);
inline constexpr HRESULT E_POINTER = MakeFailure(0x80004003);
inline constexpr HRESULT E_FAIL = MakeFailure(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = MakeFailure(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = MakeFailure(0x80070057);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = MakeFailure(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = MakeFailure(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = MakeFailure(0x80040154);
inline constexpr HRESULT CO_E_DLLNOTFOUND = MakeFailure(0x800401F8);
inline constexpr HRESULT DISP_E_UNKNOWNINTERFACE = MakeFailure(0x80020001);
inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = MakeFailure(0x80020003);
inline constexpr HRESULT DISP_E_PARAMNOTFOUND = MakeFailure(0x80020004);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = MakeFailure(0x80020005);
inline constexpr HRESULT DISP_E_UNKNOWNNAME = MakeFailure(0x80020006);
inline constexpr HRESULT DISP_E_OVERFLOW = MakeFailure(0x8002000A);
inline constexpr HRESULT DISP_E_BADINDEX = MakeFailure(0x8002000B);
inline constexpr HRESULT DISP_E_ARRAYISLOCKED = MakeFailure(0x8002000D);
inline constexpr HRESULT DISP_E_BADPARAMCOUNT = MakeFailure(0x8002000E);
inline constexpr HRESULT DISP_E_PARAMNOTOPTIONAL = MakeFailure(0x8002000F);

/* ---- Identifiers ---- */

struct GUID {
    std::uint32_t Data1;
    std::uint16_t Data2;
    std::uint16_t Data3;
    std::uint8_t Data4[8];
};
using IID = GUID;
using CLSID = GUID;

inline bool operator==(const GUID& a, const GUID& b) {
    return std::memcmp(&a, &b, sizeof a) == 0;
}

inline constexpr GUID GUID_NULL = {};
inline constexpr IID IID_IUnknown = {0x00000000, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
inline constexpr IID IID_IClassFactory = {0x00000001, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
inline constexpr IID IID_IDispatch = {0x00020400, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

/* ---- Strings: UTF-16 that ends in 0, with its length in bytes in front. Null is the empty string. ---- */

using BSTR = char16_t*;

/* Null when there is no memory. */
inline BSTR SysAllocStringLen(const char16_t* text, UINT length) {
    /* The length takes the last 4 of 8 bytes, so that all is aligned. */
    constexpr std::size_t head = 8;
    const std::uint64_t size = std::uint64_t{length} * sizeof(char16_t);
    if (size > UINT32_MAX) return nullptr;
    auto* const block = static_cast<unsigned char*>(std::calloc(head + size + sizeof(char16_t), 1));
    if (!block) return nullptr;
    const auto prefix = static_cast<std::uint32_t>(size);
    std::memcpy(block + head - sizeof prefix, &prefix, sizeof prefix);
    if (text) std::memcpy(block + head, text, size);
    return reinterpret_cast<BSTR>(block + head);
}
inline BSTR SysAllocString(const char16_t* text) {
    if (!text) return nullptr;
    UINT length = 0;
    while (text[length]) ++length;
    return SysAllocStringLen(text, length);
}
inline UINT SysStringLen(BSTR string) {
    std::uint32_t size = 0;
    if (string) std::memcpy(&size, reinterpret_cast<unsigned char*>(string) - sizeof size, sizeof size);
    return size / sizeof(char16_t);
}
inline void SysFreeString(BSTR string) {
    if (string) std::free(reinterpret_cast<unsigned char*>(string) - 8);
}

/* ---- Arrays, here always of bytes and with one dimension ---- */

struct SAFEARRAYBOUND {
    ULONG cElements;
    LONG lLbound;
};
struct SAFEARRAY {
    WORD cDims;
    WORD fFeatures;
    ULONG cbElements;
    ULONG cLocks;
    void* pvData;
    SAFEARRAYBOUND rgsabound[1];
};

enum VARENUM : WORD {
    VT_EMPTY = 0,
    VT_NULL = 1,
    VT_I2 = 2,
    VT_I4 = 3,
    VT_R4 = 4,
    VT_R8 = 5,
    VT_BSTR = 8,
    VT_DISPATCH = 9,
    VT_ERROR = 10,
    VT_BOOL = 11,
    VT_VARIANT = 12,
    VT_UNKNOWN = 13,
    VT_I1 = 16,
    VT_UI1 = 17,
    VT_UI2 = 18,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
    VT_INT = 22,
    VT_UINT = 23,
    VT_ARRAY = 0x2000,
    VT_BYREF = 0x4000
};

/* Null when there is no memory, and for other types than VT_UI1. */
inline SAFEARRAY* SafeArrayCreateVector(WORD type, LONG lowerBound, ULONG size) {
    if (type != VT_UI1) return nullptr;
    auto* const array = static_cast<SAFEARRAY*>(std::calloc(sizeof(SAFEARRAY) + size, 1));
    if (array) *array = {1, 0, 1, 0, array + 1, {{size, lowerBound}}};
    return array;
}
inline HRESULT SafeArrayDestroy(SAFEARRAY* array) {
    if (array && array->cLocks > 0) return DISP_E_ARRAYISLOCKED;
    std::free(array);
    return S_OK;
}
/* The data stay where they are until SafeArrayUnaccessData. */
inline HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
    if (!array || !data) return E_INVALIDARG;
    ++array->cLocks;
    *data = array->pvData;
    return S_OK;
}
inline HRESULT SafeArrayUnaccessData(SAFEARRAY* array) {
    if (!array || array->cLocks == 0) return E_INVALIDARG;
    --array->cLocks;
    return S_OK;
}
inline HRESULT SafeArrayGetLBound(const SAFEARRAY* array, UINT dimension, LONG* bound) {
    if (!array || !bound) return E_INVALIDARG;
    if (dimension != 1) return DISP_E_BADINDEX;
    *bound = array->rgsabound[0].lLbound;
    return S_OK;
}
/* One less than the lower bound when the array is empty. */
inline HRESULT SafeArrayGetUBound(const SAFEARRAY* array, UINT dimension, LONG* bound) {
    if (!array || !bound) return E_INVALIDARG;
    if (dimension != 1) return DISP_E_BADINDEX;
    const SAFEARRAYBOUND& bounds = array->rgsabound[0];
    *bound = static_cast<LONG>(std::int64_t{bounds.lLbound} + bounds.cElements - 1);
    return S_OK;
}

/* ---- Interfaces ---- */

struct IUnknown {
    virtual HRESULT QueryInterface(const IID& iid, void** object) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

protected:
    ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
    /* An outer object that takes this one in asks for IID_IUnknown. */
    virtual HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) = 0;
    virtual HRESULT LockServer(int isLocked) = 0;

protected:
    ~IClassFactory() = default;
};

struct IDispatch;

/* ---- Variants ---- */

/* A type of its own, so that it isn't taken for a number of 16 bits. */
enum VARIANT_BOOL : std::int16_t { VARIANT_FALSE = 0, VARIANT_TRUE = -1 };

/* Start with VariantInit or {}; VariantClear frees what it holds. */
struct VARIANT {
    WORD vt;
    WORD wReserved1;
    WORD wReserved2;
    WORD wReserved3;
    union {
        std::int64_t llVal;
        std::uint64_t ullVal;
        LONG lVal;
        ULONG ulVal;
        std::int16_t iVal;
        std::uint16_t uiVal;
        std::int8_t cVal;
        std::uint8_t bVal;
        float fltVal;
        double dblVal;
        VARIANT_BOOL boolVal;
        HRESULT scode;
        BSTR bstrVal;
        IUnknown* punkVal;
        IDispatch* pdispVal;
        SAFEARRAY* parray;
        /* With VT_BYREF: */
        void* byref;
        BSTR* pbstrVal;
        SAFEARRAY** pparray;
        VARIANT* pvarVal;
        void* pRecord[2]; /* nothing here uses it, but the size counts */
    };
};

inline void VariantInit(VARIANT* variant) {
    *variant = {};
}

/* ---- Calls by name and by number ---- */

inline constexpr DISPID DISPID_UNKNOWN = -1;
inline constexpr DISPID DISPID_PROPERTYPUT = -3;

inline constexpr WORD DISPATCH_METHOD = 1;
inline constexpr WORD DISPATCH_PROPERTYGET = 2;
inline constexpr WORD DISPATCH_PROPERTYPUT = 4;

/* The last argument comes first. Named ones, with their numbers in rgdispidNamedArgs, stand before the
 * others; the value for a property has the name DISPID_PROPERTYPUT. */
struct DISPPARAMS {
    VARIANT* rgvarg;
    DISPID* rgdispidNamedArgs;
    UINT cArgs;
    UINT cNamedArgs;
};

struct ITypeInfo;
struct EXCEPINFO;

struct IDispatch : IUnknown {
    virtual HRESULT GetTypeInfoCount(UINT* count) = 0;
    virtual HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** info) = 0;
    /* The number of a member, and after it those of some of its parameters. */
    virtual HRESULT GetIDsOfNames(const IID& reserved, char16_t** names, UINT count, LCID locale,
                                  DISPID* ids) = 0;
    /* Exception isn't used: the result is that of the member itself. */
    virtual HRESULT Invoke(DISPID member, const IID& reserved, LCID locale, WORD flags,
                           DISPPARAMS* parameters, VARIANT* result, EXCEPINFO* exception,
                           UINT* wrongArgument) = 0;

protected:
    ~IDispatch() = default;
};

/* Fails, and changes nothing, while an array in it is in use. */
inline HRESULT VariantClear(VARIANT* variant) {
    if (!variant) return E_INVALIDARG;
    if (variant->vt == (VT_ARRAY | VT_UI1)) {
        const HRESULT result = SafeArrayDestroy(variant->parray);
        if (result != S_OK) return result;
    } else if (variant->vt == VT_BSTR) {
        SysFreeString(variant->bstrVal);
    } else if (variant->vt == VT_UNKNOWN && variant->punkVal) {
        variant->punkVal->Release();
    } else if (variant->vt == VT_DISPATCH && variant->pdispVal) {
        variant->pdispVal->Release();
    }
    VariantInit(variant);
    return S_OK;
}

} // namespace KALVEXAPILib

#endif
