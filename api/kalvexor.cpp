// The automation class: every member forwards to the exported function of the same operation.
#include "api/include/kalvexor.h"

#include "api/dispatch.h"

#include <atomic>
#include <limits>
#include <new>

using namespace KALVEXAPILib;

namespace {

// Objects, factories and locks: while there are any, the library must stay loaded.
std::atomic<int> g_users = 0;

// ---- Bytes in variants ----

HRESULT CreateByteArray(const CByteBuffer& bytes, VARIANT& variant) {
    // Bounds have 32 bits with a sign.
    if (bytes.size > static_cast<std::uint64_t>(std::numeric_limits<LONG>::max())) return E_FAIL;
    SAFEARRAY* const array = SafeArrayCreateVector(VT_UI1, 0, static_cast<ULONG>(bytes.size));
    if (!array) return E_FAIL;
    if (bytes.size > 0) std::memcpy(array->pvData, bytes.data, bytes.size);
    variant.vt = VT_ARRAY | VT_UI1;
    variant.parray = array;
    return S_OK;
}

// Null when the variant holds something else.
SAFEARRAY* GetByteArray(const VARIANT* variant) {
    if (!variant) return nullptr;
    if (variant->vt == (VT_ARRAY | VT_UI1)) return variant->parray;
    if (variant->vt == (VT_ARRAY | VT_UI1 | VT_BYREF) && variant->pparray) return *variant->pparray;
    return nullptr;
}

// ---- Answers ----

template <typename Value, typename Result>
HRESULT Answer(Value* value, Result result) {
    if (!value) return E_INVALIDARG;
    *value = static_cast<Value>(result);
    return S_OK;
}

template <typename Result>
HRESULT Answer(VARIANT_BOOL* value, Result result) {
    if (!value) return E_INVALIDARG;
    *value = result ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// A method has done its work, whether or not anybody wants to know.
HRESULT Finish(VARIANT_BOOL* isDone, KalvexBOOL result) {
    if (isDone) Answer(isDone, result);
    return S_OK;
}

template <typename Value>
Value GetType(HRESULT (IKalvexor::*)(Value));

// ---- The class ----

// Taken into an outer object, it leaves its identity and its life to that one, which holds its inner part.
class CKalvex final : public IKalvexor {
public:
    explicit CKalvex(IUnknown* outer) : m_outer(outer ? outer : &m_inner) {
        ++g_users;
        KalvexInitialize();
        m_handle = KalvexCreateObject();
    }
    ~CKalvex() {
        KalvexDestroyObject(m_handle);
        KalvexUnInitialize();
        --g_users;
    }
    CKalvex(const CKalvex&) = delete;
    CKalvex& operator=(const CKalvex&) = delete;

    [[nodiscard]] IUnknown& GetInner() { return m_inner; }

    HRESULT QueryInterface(const IID& iid, void** object) override {
        return m_outer->QueryInterface(iid, object);
    }
    ULONG AddRef() override { return m_outer->AddRef(); }
    ULONG Release() override { return m_outer->Release(); }

    HRESULT GetTypeInfoCount(UINT* count) override { return Answer(count, 0); }
    HRESULT GetTypeInfo(UINT, LCID, ITypeInfo** info) override {
        if (info) *info = nullptr;
        return E_NOTIMPL;
    }
    HRESULT GetIDsOfNames(const IID& reserved, char16_t** names, UINT count, LCID, DISPID* ids) override {
        return reserved == GUID_NULL ? FindNames(names, count, ids) : DISP_E_UNKNOWNINTERFACE;
    }
    HRESULT Invoke(DISPID member, const IID& reserved, LCID, WORD flags, DISPPARAMS* parameters,
                   VARIANT* result, EXCEPINFO*, UINT* wrongArgument) override {
        if (!(reserved == GUID_NULL)) return DISP_E_UNKNOWNINTERFACE;
        if (!parameters) return E_INVALIDARG;
        return InvokeMember(*this, member, flags, *parameters, result, wrongArgument);
    }

    // Documents

    HRESULT Open(BSTR path, BSTR password, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexOpenW(m_handle, path, password));
    }
    HRESULT OpenMem(VARIANT* memory, BSTR password, VARIANT_BOOL* isDone) override {
        SAFEARRAY* const array = GetByteArray(memory);
        void* data = nullptr;
        const HRESULT result = SafeArrayAccessData(array, &data);
        if (result != S_OK) return result;
        const KalvexBOOL isOpen =
            data && KalvexOpenMemW(m_handle, data, array->rgsabound[0].cElements, password);
        SafeArrayUnaccessData(array);
        return data ? Finish(isDone, isOpen) : E_FAIL;
    }
    HRESULT Close(VARIANT_BOOL* isDone) override { return Finish(isDone, KalvexClose(m_handle)); }
    HRESULT SaveAs(BSTR path, BSTR userPassword, BSTR ownerPassword, LONG permissions,
                   VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexSaveAsW(m_handle, path, userPassword, ownerPassword, permissions));
    }
    HRESULT SaveInMemory(VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexSaveInMemory(m_handle));
    }
    HRESULT GetPdf(VARIANT* value) override {
        // First, since the document is handed out only once.
        const HRESULT result = VariantClear(value);
        if (result != S_OK) return result;
        const CByteBuffer* const pdf = KalvexGetPdf(m_handle);
        return pdf ? CreateByteArray(*pdf, *value) : S_OK;
    }
    HRESULT get_PageCount(LONG* value) override { return Answer(value, KalvexGetPageCount(m_handle)); }
    HRESULT get_ErrorCode(TPDFErrorCode* value) override {
        return Answer(value, KalvexGetErrorCode(m_handle));
    }

    HRESULT ListImages(BSTR fileName, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexListImagesW(m_handle, fileName));
    }
    HRESULT ListFonts(BSTR fileName, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexListFontsW(m_handle, fileName));
    }
    HRESULT RenameFont(BSTR name, BSTR newName, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexRenameFontW(m_handle, name, newName));
    }
    HRESULT UnembedFont(BSTR name, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexUnembedFontW(m_handle, name));
    }
    HRESULT SetInfoEntry(BSTR key, BSTR value, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexSetInfoEntryW(m_handle, key, value));
    }
    HRESULT SetVersion(BSTR version, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexSetVersionW(m_handle, version));
    }

    // The library

    HRESULT LinearizeFile(BSTR inPath, BSTR password, BSTR outPath, BSTR userPassword, BSTR ownerPassword,
                          LONG permissions, VARIANT_BOOL* isDone) override {
        return Finish(isDone,
                      PdfLinearizeFileW(inPath, password, outPath, userPassword, ownerPassword, permissions));
    }
    HRESULT SetCMSEngine(BSTR name, VARIANT_BOOL* isDone) override {
        return Finish(isDone, KalvexSetCMSEngineW(name));
    }
    HRESULT get_ProductVersion(BSTR* value) override {
        return value ? Answer(value, SysAllocString(KalvexGetProductVersionW())) : E_INVALIDARG;
    }

    // Options

    HRESULT put_Profile(TPDFOptimizationProfile profile) override {
        KalvexSetProfile(m_handle, profile);
        return S_OK;
    }
    HRESULT get_CompressionQuality(std::int16_t* value) override { return get_ImageQuality(value); }
    HRESULT put_CompressionQuality(std::int16_t value) override { return put_ImageQuality(value); }
    HRESULT put__Permission(TPDFPermission) override { return S_OK; }
    HRESULT put__FontType(TPDFFontType) override { return S_OK; }
    HRESULT put__StripType(TPDFStripType) override { return S_OK; }

#define ACCESSORS(Name)                                                                                      \
    HRESULT get_##Name(decltype(GetType(&IKalvexor::put_##Name))* value) override {                          \
        return Answer(value, KalvexGet##Name(m_handle));                                                     \
    }                                                                                                        \
    HRESULT put_##Name(decltype(GetType(&IKalvexor::put_##Name)) value) override {                           \
        KalvexSet##Name(m_handle, value);                                                                    \
        return S_OK;                                                                                         \
    }
#define FLAG(Name, member) ACCESSORS(Name)
#define NUMBER(Name, member) ACCESSORS(Name)
#define CHECKED(Name, member) ACCESSORS(Name)
#define DPI(Name, member) ACCESSORS(Name)
#define OTHER(Kind, Name) ACCESSORS(Name)
#include "api/options.inc"

private:
    class CInner final : public IUnknown {
    public:
        explicit CInner(CKalvex& object) : m_object(object) {}

        HRESULT QueryInterface(const IID& iid, void** object) override {
            if (!object) return E_POINTER;
            *object = nullptr;
            if (iid == IID_IUnknown)
                *object = static_cast<IUnknown*>(this);
            else if (iid == IID_IDispatch || iid == IID_IKalvexor)
                *object = static_cast<IKalvexor*>(&m_object);
            else
                return E_NOINTERFACE;
            static_cast<IUnknown*>(*object)->AddRef();
            return S_OK;
        }
        ULONG AddRef() override { return ++m_references; }
        ULONG Release() override {
            const ULONG left = --m_references;
            if (left == 0) delete &m_object;
            return left;
        }

    private:
        CKalvex& m_object;
        std::atomic<ULONG> m_references = 0;
    };

    CInner m_inner{*this};
    IUnknown* m_outer; // not owned
    KalvexHandle m_handle = nullptr;
};

class CClassFactory final : public IClassFactory {
public:
    CClassFactory() { ++g_users; }
    ~CClassFactory() { --g_users; }
    CClassFactory(const CClassFactory&) = delete;
    CClassFactory& operator=(const CClassFactory&) = delete;

    HRESULT QueryInterface(const IID& iid, void** object) override {
        if (!object) return E_POINTER;
        const bool isKnown = iid == IID_IUnknown || iid == IID_IClassFactory;
        *object = isKnown ? static_cast<IClassFactory*>(this) : nullptr;
        if (!isKnown) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_references; }
    ULONG Release() override {
        const ULONG left = --m_references;
        if (left == 0) delete this;
        return left;
    }

    HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (outer && !(iid == IID_IUnknown)) return CLASS_E_NOAGGREGATION;
        auto* const created = new (std::nothrow) CKalvex(outer);
        if (!created) return E_OUTOFMEMORY;
        return GetAndRelease(created->GetInner(), iid, object);
    }
    HRESULT LockServer(int isLocked) override {
        g_users += isLocked ? 1 : -1;
        return S_OK;
    }

    // For an object that nobody holds yet: it dies when it hasn't the interface.
    static HRESULT GetAndRelease(IUnknown& fresh, const IID& iid, void** object) {
        fresh.AddRef();
        const HRESULT result = fresh.QueryInterface(iid, object);
        fresh.Release();
        return result;
    }

private:
    std::atomic<ULONG> m_references = 0;
};

} // namespace

HRESULT KALVEXAPILib::DllGetClassObject(const CLSID& classID, const IID& iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (!(classID == CLSID_Kalvexor)) return CLASS_E_CLASSNOTAVAILABLE;
    auto* const factory = new (std::nothrow) CClassFactory;
    return factory ? CClassFactory::GetAndRelease(*factory, iid, object) : E_OUTOFMEMORY;
}

HRESULT KALVEXAPILib::DllCanUnloadNow() {
    return g_users == 0 ? S_OK : S_FALSE;
}
