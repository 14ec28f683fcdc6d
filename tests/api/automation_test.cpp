// The automation class as its clients use it: through the class factory, the interface, and by name and
// number.
#include <gtest/gtest.h>
#include <kalvexclasses.h>
#include <kalvexor.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

using namespace KALVEXAPILib;

namespace {

// Owns one reference to a COM object and gives it back at the end of its scope. Copies are
// forbidden, since two owners would release the same reference twice.
template <typename Interface>
class CPointer {
public:
    CPointer() = default;
    ~CPointer() { Reset(); }
    CPointer(const CPointer&) = delete;
    CPointer& operator=(const CPointer&) = delete;

    Interface* operator->() const { return m_object; }
    [[nodiscard]] Interface* Get() const { return m_object; }
    // For functions that hand out an interface. The pointer must be empty at that time, because
    // what it held would be overwritten without a release.
    void** Receive() { return reinterpret_cast<void**>(&m_object); }
    // Returns the count that Release reports, by which the tests see who else holds the object; an
    // empty pointer gives 0 too.
    ULONG Reset() {
        Interface* const object = std::exchange(m_object, nullptr);
        return object ? object->Release() : 0;
    }

private:
    Interface* m_object = nullptr;
};

// A VARIANT that frees its content. It adds no fields, so its VARIANT part can be copied out or
// passed by address as it is. The constructors for text and numbers are implicit, which lets tests
// write plain values as arguments.
class CVariant : public VARIANT {
public:
    CVariant() : VARIANT{} {}
    CVariant(const char16_t* text) : VARIANT{} {
        vt = VT_BSTR;
        bstrVal = SysAllocString(text);
    }
    CVariant(int number) : VARIANT{} {
        vt = VT_I4;
        lVal = number;
    }
    CVariant(double number) : VARIANT{} {
        vt = VT_R8;
        dblVal = number;
    }
    // Explicit, so that a std::string among the arguments doesn't become a byte array unnoticed.
    // The array starts at index 7 instead of 0, so a document is only read correctly by code that
    // doesn't count on the usual bound.
    explicit CVariant(const std::string& bytes) : VARIANT{} {
        vt = VT_ARRAY | VT_UI1;
        parray = SafeArrayCreateVector(VT_UI1, 7, static_cast<ULONG>(bytes.size()));
        std::memcpy(parray->pvData, bytes.data(), bytes.size());
    }
    // Swapping with an empty VARIANT leaves nothing to free in `other`. std::reverse in Invoke
    // needs both moves.
    CVariant(CVariant&& other) noexcept : VARIANT{} { std::swap<VARIANT>(*this, other); }
    CVariant& operator=(CVariant&& other) noexcept {
        std::swap<VARIANT>(*this, other);
        return *this;
    }
    // Frees a string or an array, but not what a VT_BYREF value points to.
    ~CVariant() { EXPECT_EQ(VariantClear(this), S_OK); }

    // Yes is 1, as in C.
    [[nodiscard]] double GetNumber() const {
        // Types that aren't listed give NAN, which equals nothing, so a comparison with the result
        // fails. The same goes for a Boolean that is neither VARIANT_TRUE (-1) nor VARIANT_FALSE
        // (0).
        switch (vt) {
        case VT_BOOL:
            return boolVal == VARIANT_TRUE ? 1 : boolVal == VARIANT_FALSE ? 0 : NAN;
        case VT_I2:
            return iVal;
        case VT_I4:
            return lVal;
        case VT_R4:
            return fltVal;
        default:
            return NAN;
        }
    }
};

// Arguments in the order of their declaration.
template <typename... Arguments>
HRESULT Invoke(IDispatch& object, DISPID id, WORD flags, VARIANT* result, Arguments&&... arguments) {
    // COM wants the last argument first. The empty value in front keeps the array from having no
    // elements: for a and b it holds empty, a, b, then b, a, empty, and the end is left out of
    // `plain`.
    CVariant given[] = {CVariant(), std::forward<Arguments>(arguments)...};
    std::reverse(std::begin(given), std::end(given));
    // Bare copies that own nothing; `given` keeps the strings and arrays alive during the call and
    // frees them afterwards.
    std::vector<VARIANT> plain(std::begin(given), std::end(given) - 1);
    // The new value of a property has to be passed as an argument of this name.
    DISPID value = DISPID_PROPERTYPUT;
    const bool isPut = flags == DISPATCH_PROPERTYPUT;
    DISPPARAMS parameters = {plain.data(), isPut ? &value : nullptr, sizeof...(arguments), isPut};
    return object.Invoke(id, GUID_NULL, 0, flags, &parameters, result, nullptr, nullptr);
}

// The name is taken by value because GetIDsOfNames wants characters that aren't const. An unknown
// name must give both the error and DISPID_UNKNOWN, never just one of them.
DISPID FindID(IDispatch& object, std::u16string name) {
    DISPID id = 0;
    char16_t* names[] = {name.data()};
    const HRESULT result = object.GetIDsOfNames(GUID_NULL, names, 1, 0, &id);
    EXPECT_EQ(result, id == DISPID_UNKNOWN ? DISP_E_UNKNOWNNAME : S_OK);
    return id;
}

// Tells whether the method itself reported success. The call must return S_OK even when that
// answer is no, as for SetVersion with a text that is no version.
template <typename... Arguments>
bool CallMethod(IDispatch& object, const char16_t* name, Arguments&&... arguments) {
    CVariant result;
    EXPECT_EQ(
        Invoke(object, FindID(object, name), DISPATCH_METHOD, &result, std::forward<Arguments>(arguments)...),
        S_OK);
    return result.GetNumber() == 1;
}

double GetProperty(IDispatch& object, const char16_t* name) {
    CVariant result;
    EXPECT_EQ(Invoke(object, FindID(object, name), DISPATCH_PROPERTYGET, &result), S_OK);
    return result.GetNumber();
}

// Gives each test a factory, an object made by it and a new folder of its own.
class Automation : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(DllGetClassObject(CLSID_Kalvexor, IID_IClassFactory, m_factory.Receive()), S_OK);
        ASSERT_EQ(m_factory->CreateInstance(nullptr, IID_IKalvexor, m_kalvexor.Receive()), S_OK);
        // mkdtemp replaces the six X in place, so the pattern has to be a buffer that can be
        // written.
        std::string pattern = testing::TempDir() + "kalvexXXXXXX";
        ASSERT_TRUE(mkdtemp(pattern.data()));
        m_folder = pattern;
    }
    void TearDown() override {
        m_kalvexor.Reset();
        m_factory.Reset();
        // Both references are given back first, and the test's own variables are gone by now.
        // Anything but S_OK therefore means that a test has left an object or a lock behind.
        EXPECT_EQ(DllCanUnloadNow(), S_OK);
        std::filesystem::remove_all(m_folder);
    }
    [[nodiscard]] std::u16string In(const char* name) const { return (m_folder / name).u16string(); }

    CPointer<IClassFactory> m_factory;
    CPointer<IKalvexor> m_kalvexor;
    std::filesystem::path m_folder;
};

// One page of 9 by 9 units, with no fonts, images or cross-reference table. Its version is 1.4, so
// a later 1.6 in the output can only come from SetVersion.
const std::string kPdf = "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
                         "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
                         "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>endobj\n"
                         "trailer<</Root 1 0 R/Size 4>>\n";

// Never defined, as it only serves inside decltype: from a pointer to a put method it deduces the
// type of the parameter.
template <typename Value>
Value GetType(HRESULT (IKalvexor::*)(Value));

// One option with its name, its number, and the ways to write and read it: `put` and `get` through
// the interface, `set` and `read` through the exported functions. Passing int and double lets
// options of different types share one table.
struct Option {
    const char16_t* name;
    DISPID id;
    HRESULT (*put)(IKalvexor&, int);
    double (*get)(IKalvexor&);
    void (*set)(KalvexHandle, int);
    double (*read)(KalvexHandle);
};

// Makes one row of the table. The lambdas capture nothing and so convert to plain function
// pointers. A VARIANT_BOOL is negated on reading, which turns VARIANT_TRUE, -1, into the 1 that
// the other ways give.
#define ACCESSORS(Name)                                                                                      \
    {u"" #Name,                                                                                              \
     IKalvexor::id_##Name,                                                                                   \
     [](IKalvexor& object, int value) {                                                                      \
         return object.put_##Name(static_cast<decltype(GetType(&IKalvexor::put_##Name))>(value));            \
     },                                                                                                      \
     [](IKalvexor& object) {                                                                                 \
         decltype(GetType(&IKalvexor::put_##Name)) value{};                                                  \
         EXPECT_EQ(object.get_##Name(&value), S_OK);                                                         \
         EXPECT_EQ(object.get_##Name(nullptr), E_INVALIDARG);                                                \
         return std::is_same_v<decltype(value), VARIANT_BOOL> ? -static_cast<double>(value)                  \
                                                              : static_cast<double>(value);                  \
     },                                                                                                      \
     [](KalvexHandle handle, int value) {                                                                    \
         KalvexSet##Name(handle, static_cast<decltype(KalvexGet##Name(handle))>(value));                     \
     },                                                                                                      \
     [](KalvexHandle handle) { return static_cast<double>(KalvexGet##Name(handle)); }},
// The list sorts its options by kind. Here every kind yields the same row, and the parameter that
// isn't the name is dropped.
#define FLAG(Name, member) ACCESSORS(Name)
#define NUMBER(Name, member) ACCESSORS(Name)
#define CHECKED(Name, member) ACCESSORS(Name)
#define DPI(Name, member) ACCESSORS(Name)
#define OTHER(Kind, Name) ACCESSORS(Name)
const Option kOptions[] = {
#include "../../api/options.inc"
};

// The exported functions set the standard: after each change, the property read by name and the
// one read through the interface must equal what they return.
TEST_F(Automation, OptionsAreThoseOfTheExportedFunctionsInEveryWay) {
    const KalvexHandle handle = KalvexCreateObject();
    CPointer<IKalvexor> other;
    ASSERT_EQ(m_factory->CreateInstance(nullptr, IID_IKalvexor, other.Receive()), S_OK);
    for (const Option& option : kOptions) {
        SCOPED_TRACE(std::filesystem::path(option.name).string());
        EXPECT_EQ(FindID(*m_kalvexor.Get(), option.name), option.id);
        // An option may turn a value into another one, so results are compared with each other and
        // not with the value written.
        for (const int value : {1, 0, 8}) {
            option.set(handle, value);
            EXPECT_EQ(option.put(*m_kalvexor.Get(), value), S_OK);
            EXPECT_EQ(GetProperty(*m_kalvexor.Get(), option.name), option.read(handle));
            // The second object is written by number and read through the interface, the first one
            // the other way round, so each way of writing meets a different way of reading.
            EXPECT_EQ(Invoke(*other.Get(), option.id, DISPATCH_PROPERTYPUT, nullptr, value), S_OK);
            EXPECT_EQ(option.get(*other.Get()), option.read(handle));
        }
    }
    KalvexDestroyObject(handle);

    // Written under one name and read under another, in lower case: both names lead to the same
    // value, and case doesn't count.
    EXPECT_EQ(m_kalvexor->put_CompressionQuality(55), S_OK);
    EXPECT_EQ(GetProperty(*m_kalvexor.Get(), u"imagequality"), 55);
    // Choosing a profile replaces the 55 set above by the profile's own 80.
    EXPECT_EQ(m_kalvexor->put_Profile(eOptimizationProfilePrint), S_OK);
    EXPECT_EQ(GetProperty(*m_kalvexor.Get(), u"CompressionQuality"), 80);
    // These properties must accept a value; no effect is checked.
    for (const char16_t* const idle : {u"_Permission", u"_FontType", u"_StripType"})
        EXPECT_EQ(
            Invoke(*m_kalvexor.Get(), FindID(*m_kalvexor.Get(), idle), DISPATCH_PROPERTYPUT, nullptr, 1),
            S_OK);
}

TEST_F(Automation, DocumentsGoThroughMemoryAndFiles) {
    IKalvexor& kalvexor = *m_kalvexor.Get();
    const std::u16string out = In("out.pdf");
    CVariant memory(kPdf);
    EXPECT_EQ(kalvexor.OpenMem(&memory, nullptr, nullptr), S_OK);
    EXPECT_EQ(GetProperty(kalvexor, u"PageCount"), 1);
    EXPECT_EQ(kalvexor.Close(nullptr), S_OK);

    // Refers to the array inside `memory` without owning it, so `memory` has to live through the
    // call.
    CVariant reference;
    reference.vt = VT_ARRAY | VT_UI1 | VT_BYREF;
    reference.pparray = &memory.parray;
    EXPECT_TRUE(CallMethod(kalvexor, u"OpenMem", std::move(reference)));
    EXPECT_TRUE(CallMethod(kalvexor, u"SetInfoEntry", u"Title", u"t"));
    EXPECT_TRUE(CallMethod(kalvexor, u"SetVersion", u"1.6"));
    // The refused text must leave 1.6 in force, which the first bytes of the saved document show
    // below.
    EXPECT_FALSE(CallMethod(kalvexor, u"SetVersion", u"x"));
    // The document has no font of that name, or any other; asking for the change succeeds all the
    // same.
    EXPECT_TRUE(CallMethod(kalvexor, u"RenameFont", u"a", u"b"));
    EXPECT_TRUE(CallMethod(kalvexor, u"UnembedFont", u"a"));
    EXPECT_TRUE(CallMethod(kalvexor, u"ListFonts", In("fonts").c_str()));
    EXPECT_TRUE(CallMethod(kalvexor, u"ListImages", In("images").c_str()));
    EXPECT_TRUE(CallMethod(kalvexor, u"SaveAs", out.c_str())); // neither passwords nor protection
    EXPECT_TRUE(CallMethod(kalvexor, u"SaveInMemory"));
    EXPECT_EQ(kalvexor.GetPdf(nullptr), E_INVALIDARG);
    CVariant pdf;
    EXPECT_EQ(Invoke(kalvexor, IKalvexor::id_GetPdf, DISPATCH_METHOD, &pdf), S_OK);
    ASSERT_EQ(pdf.vt, VT_ARRAY | VT_UI1);
    EXPECT_EQ(std::string(static_cast<const char*>(pdf.parray->pvData), 8), "%PDF-1.6");
    // The call before has handed out the saved bytes, so this one succeeds with an empty value.
    EXPECT_EQ(kalvexor.GetPdf(&pdf), S_OK);
    EXPECT_EQ(pdf.vt, VT_EMPTY);

    // An empty CVariant stands for an optional argument that is left out between others.
    EXPECT_TRUE(CallMethod(kalvexor, u"LinearizeFile", out.c_str(), CVariant(), In("linear.pdf").c_str(),
                           CVariant(), u"owner", 4));
    EXPECT_TRUE(CallMethod(kalvexor, u"Open", In("linear.pdf").c_str()));
    EXPECT_TRUE(CallMethod(kalvexor, u"Close"));
    // A file that can't be opened isn't a failed call: the method answers no, and the reason is
    // found in ErrorCode.
    EXPECT_FALSE(CallMethod(kalvexor, u"Open", In("missing.pdf").c_str()));
    TPDFErrorCode code{};
    EXPECT_EQ(kalvexor.get_ErrorCode(&code), S_OK);
    EXPECT_EQ(code, PDF_E_FILEOPEN);
    EXPECT_TRUE(CallMethod(kalvexor, u"SetCMSEngine", u""));

    // Script languages that can't tell a property from a method without arguments send both flags
    // together.
    CVariant version;
    EXPECT_EQ(
        Invoke(kalvexor, IKalvexor::id_ProductVersion, DISPATCH_PROPERTYGET | DISPATCH_METHOD, &version),
        S_OK);
    EXPECT_EQ(std::u16string(version.bstrVal, SysStringLen(version.bstrVal)), u"4.9.25.1");
}

TEST_F(Automation, ArgumentsMayHaveNames) {
    CVariant memory(kPdf);
    EXPECT_EQ(m_kalvexor->OpenMem(&memory, nullptr, nullptr), S_OK);
    // The method comes first, then its parameters in an order other than that of their
    // declaration.
    std::u16string words[] = {u"SAVEAS", u"iPermissionFlags", u"bstrOwnerPw", u"bstrPath"};
    char16_t* names[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data()};
    DISPID ids[4];
    ASSERT_EQ(m_kalvexor->GetIDsOfNames(GUID_NULL, names, 4, 0, ids), S_OK);
    const std::u16string out = In("out.pdf");
    CVariant arguments[] = {4, u"owner", out.c_str()};
    // Copies that own nothing, in the order of the names above. No reversal is needed, as each
    // argument carries its number.
    VARIANT plain[] = {arguments[0], arguments[1], arguments[2]};
    // `ids + 1` skips the number of the method; all three arguments are named.
    DISPPARAMS parameters = {plain, ids + 1, 3, 3};
    CVariant result;
    EXPECT_EQ(
        m_kalvexor->Invoke(ids[0], GUID_NULL, 0, DISPATCH_METHOD, &parameters, &result, nullptr, nullptr),
        S_OK);
    EXPECT_EQ(result.GetNumber(), 1);
    // Asks another program whether the password and the flags arrived at their own parameters; had
    // they been mixed up, the file wouldn't open with this password or wouldn't allow such
    // printing.
    EXPECT_EQ(std::system(("qpdf --show-encryption --password=owner " + (m_folder / "out.pdf").string() +
                           " | grep -q 'print low resolution: allowed'")
                              .c_str()),
              0);
    // No parameter of the method has the number 9.
    ids[1] = 9;
    EXPECT_EQ(
        m_kalvexor->Invoke(ids[0], GUID_NULL, 0, DISPATCH_METHOD, &parameters, &result, nullptr, nullptr),
        DISP_E_PARAMNOTFOUND);
}

TEST_F(Automation, WrongCallsAreRefused) {
    IKalvexor& kalvexor = *m_kalvexor.Get();
    using I = IKalvexor;
    // First come calls that fit no member: an unknown number, a method read as a property, and a
    // write to a property that can only be read.
    EXPECT_EQ(Invoke(kalvexor, 4, DISPATCH_METHOD, nullptr), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(Invoke(kalvexor, I::id_Open, DISPATCH_PROPERTYGET, nullptr), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(Invoke(kalvexor, I::id_PageCount, DISPATCH_PROPERTYPUT, nullptr, 1), DISP_E_MEMBERNOTFOUND);
    // Reading is pointless without a place for the result, so null is refused here, while methods
    // may be called without one.
    EXPECT_EQ(Invoke(kalvexor, I::id_PageCount, DISPATCH_PROPERTYGET, nullptr), E_INVALIDARG);
    EXPECT_EQ(Invoke(kalvexor, I::id_Open, DISPATCH_METHOD, nullptr), DISP_E_PARAMNOTOPTIONAL);
    EXPECT_EQ(Invoke(kalvexor, I::id_Open, DISPATCH_METHOD, nullptr, 1), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Invoke(kalvexor, I::id_Open, DISPATCH_METHOD, nullptr, u"", u"", u""), DISP_E_BADPARAMCOUNT);
    // Text isn't converted to a number, even when it looks like one.
    EXPECT_EQ(Invoke(kalvexor, I::id_Strip, DISPATCH_PROPERTYPUT, nullptr, u"1"), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Invoke(kalvexor, I::id_ImageQuality, DISPATCH_PROPERTYPUT, nullptr, 70000), DISP_E_OVERFLOW);
    // NAN has the right kind of type but no integer value, hence overflow and not a type mismatch.
    EXPECT_EQ(Invoke(kalvexor, I::id_Strip, DISPATCH_PROPERTYPUT, nullptr, NAN), DISP_E_OVERFLOW);
    // A VARIANT parameter admits text as well, so the refusal is about the value and not the type.
    EXPECT_EQ(Invoke(kalvexor, I::id_OpenMem, DISPATCH_METHOD, nullptr, u"text"), E_INVALIDARG);
    EXPECT_EQ(FindID(kalvexor, u"Nothing"), DISPID_UNKNOWN);
}

// It answers for the inner object with its own identity.
struct COuter final : IUnknown {
    HRESULT QueryInterface(const IID& iid, void** object) override {
        // Aggregation demands that IUnknown always leads to the outer object; other interfaces
        // come from the inner one.
        if (!(iid == IID_IUnknown)) return m_inner->QueryInterface(iid, object);
        *object = this;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_references; }
    // Only counts and deletes nothing, since the object lives on the stack of the test.
    ULONG Release() override { return --m_references; }

    ULONG m_references = 1;
    CPointer<IUnknown> m_inner;
};

TEST_F(Automation, ObjectsLiveAsLongAsTheyAreHeld) {
    CPointer<IDispatch> dispatch;
    EXPECT_EQ(m_kalvexor->QueryInterface(IID_IDispatch, dispatch.Receive()), S_OK);
    // One reference is left, the one in m_kalvexor: both interfaces share a single count.
    EXPECT_EQ(dispatch.Reset(), 1U);
    EXPECT_EQ(m_kalvexor->QueryInterface(IID_IClassFactory, dispatch.Receive()), E_NOINTERFACE);
    EXPECT_EQ(dispatch.Get(), nullptr);
    // An interface's id in place of the class id names no class.
    EXPECT_EQ(DllGetClassObject(IID_IKalvexor, IID_IClassFactory, dispatch.Receive()),
              CLASS_E_CLASSNOTAVAILABLE);

    EXPECT_EQ(m_kalvexor.Reset(), 0U);
    // The lock outlasts the factory that set it: with no object left, the library still has to
    // stay loaded. A new factory can lift it, so the count belongs to the library.
    EXPECT_EQ(m_factory->LockServer(true), S_OK);
    EXPECT_EQ(m_factory.Reset(), 0U);
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    ASSERT_EQ(DllGetClassObject(CLSID_Kalvexor, IID_IClassFactory, m_factory.Receive()), S_OK);
    EXPECT_EQ(m_factory->LockServer(false), S_OK);

    COuter outer;
    // An object made for an outer one may first be asked only for IUnknown, through which the
    // outer one controls it.
    EXPECT_EQ(m_factory->CreateInstance(&outer, IID_IKalvexor, outer.m_inner.Receive()),
              CLASS_E_NOAGGREGATION);
    ASSERT_EQ(m_factory->CreateInstance(&outer, IID_IUnknown, outer.m_inner.Receive()), S_OK);
    // Declared after `outer`, so they are released before it goes.
    CPointer<IKalvexor> kalvexor;
    CPointer<IUnknown> identity;
    ASSERT_EQ(outer.QueryInterface(IID_IKalvexor, kalvexor.Receive()), S_OK);
    EXPECT_EQ(kalvexor->QueryInterface(IID_IUnknown, identity.Receive()), S_OK);
    EXPECT_EQ(identity.Get(), &outer);
    // One from the start, one for `kalvexor` and one for `identity`: the inner object's interfaces
    // count on the outer one.
    EXPECT_EQ(outer.m_references, 3U);
}

TEST_F(Automation, ClassIsFoundByItsNameOnceRegistered) {
    // Moves the class file into the folder of this test, so the user's own registration stays
    // untouched.
    setenv("XDG_CONFIG_HOME", (m_folder / "settings").c_str(), true);
    std::filesystem::create_directories(m_folder / "settings/kalvex");
    // An entry of another class whose name begins like ours. It must neither be taken for ours in
    // a search nor vanish when ours is removed.
    std::ofstream(GetClassFile()) << "KalvexAPI.Kalvexor2/CLSID={other}\n";
    const auto create = [](const char* name) {
        CPointer<IKalvexor> kalvexor;
        return CreateFromProgID(name, IID_IKalvexor, kalvexor.Receive());
    };
    EXPECT_EQ(create("KalvexAPI.Kalvexor"), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(DllRegisterServer(), S_OK);
    const auto size = std::filesystem::file_size(GetClassFile());
    // Registering again replaces the entries instead of adding them twice, so the size stays the
    // same.
    EXPECT_EQ(DllRegisterServer(), S_OK);
    EXPECT_EQ(std::filesystem::file_size(GetClassFile()), size);
    EXPECT_EQ(create("KalvexAPI.Kalvexor"), S_OK);
    EXPECT_EQ(create("KalvexAPI.Kalvexor.1"), S_OK);
    EXPECT_EQ(DllUnregisterServer(), S_OK);
    EXPECT_EQ(create("KalvexAPI.Kalvexor"), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(std::filesystem::file_size(GetClassFile()), 34U); // the other one
    // The environment belongs to the whole process; later tests would otherwise be sent to a
    // folder that TearDown removes.
    unsetenv("XDG_CONFIG_HOME");
}

} // namespace
