// The native methods of the Java class com.quandrel.zubo.Kalvex. An object of it carries its handle in the
// field "_handle", a long. Only initialize and createObject throw; whatever else fails answers false, 0 or
// null.
#include "api/handle.h"
#include "base/product.h"
#include "pdf/core/version.h"

#include <jni.h>

#include <limits>
#include <optional>
#include <stdexcept>
#include <string>

#define NATIVE(Type, method) extern "C" JNIEXPORT Type JNICALL Java_com_quandrel_zubo_Kalvex_##method

namespace {

// While an exception waits in Java, no other function of Java may be called.
bool HasFailed(JNIEnv* env) {
    if (!env->ExceptionCheck()) return false;
    env->ExceptionClear();
    return true;
}

void Throw(JNIEnv* env, const char* message) {
    if (const jclass exception = env->FindClass("java/lang/Exception")) env->ThrowNew(exception, message);
}

// Null when the class and its ancestors have no such field.
jfieldID FindHandle(JNIEnv* env, jobject object) {
    const jclass type = env->GetObjectClass(object);
    const jfieldID field = env->GetFieldID(type, "_handle", "J");
    const bool isMissing = HasFailed(env);
    env->DeleteLocalRef(type);
    return isMissing ? nullptr : field;
}

KalvexHandle GetHandle(JNIEnv* env, jobject object) {
    const jfieldID field = FindHandle(env, object);
    return field ? reinterpret_cast<KalvexHandle>(env->GetLongField(object, field)) : nullptr;
}

bool SetHandle(JNIEnv* env, jobject object, KalvexHandle handle) {
    const jfieldID field = FindHandle(env, object);
    if (field) env->SetLongField(object, field, reinterpret_cast<jlong>(handle));
    return field;
}

// A copy of a string as the exported functions take it. They read up to the first NUL: a string that holds
// one would become another path or password there, and isn't accepted.
class CText {
public:
    CText(JNIEnv* env, jstring text) {
        if (!text) return;
        m_text.emplace(static_cast<std::size_t>(env->GetStringLength(text)), u'\0');
        env->GetStringRegion(text, 0, static_cast<jsize>(m_text->size()),
                             reinterpret_cast<jchar*>(m_text->data()));
        if (m_text->find(u'\0') != m_text->npos) throw std::invalid_argument("A text holds a NUL character.");
    }
    operator const char16_t*() const { return m_text ? m_text->c_str() : nullptr; }

private:
    std::optional<std::u16string> m_text;
};

class CBytes {
public:
    CBytes(JNIEnv* env, jbyteArray array)
        : m_env(env), m_array(array), m_elements(env->GetByteArrayElements(array, nullptr)) {
        if (HasFailed(env) || !m_elements) throw std::bad_alloc();
    }
    ~CBytes() { m_env->ReleaseByteArrayElements(m_array, m_elements, JNI_ABORT); }
    CBytes(const CBytes&) = delete;
    CBytes& operator=(const CBytes&) = delete;

    [[nodiscard]] const void* GetData() const { return m_elements; }
    [[nodiscard]] std::uint64_t GetSize() const {
        return static_cast<std::uint64_t>(m_env->GetArrayLength(m_array));
    }

private:
    JNIEnv* m_env;
    jbyteArray m_array;
    jbyte* m_elements;
};

// For what needs no handle.
template <typename Operation>
auto Try(Operation operation) noexcept -> std::invoke_result_t<Operation> {
    try {
        return operation();
    } catch (...) {
        return {};
    }
}

// The message about a class made for another version of the library; empty when both go together.
std::string CheckVersion(JNIEnv* env, jstring version) {
    std::string text = "null";
    if (const char* const characters = version ? env->GetStringUTFChars(version, nullptr) : nullptr) {
        text = characters;
        env->ReleaseStringUTFChars(version, characters);
    }
    HasFailed(env);
    const auto wanted = PDF::CVersion::ParseNumber(text);
    if (wanted && *wanted == PDF::CVersion::ParseNumber(BSE::kLibraryVersion)) return {};

    std::string message = std::string("The library version ") + BSE::kLibraryVersion +
                          " doesn't match with the java interface version " + text + ".";
    constexpr std::size_t longest = 127;
    if (message.size() <= longest) return message;
    std::size_t end = longest;
    while ((message[end] & 0xC0) == 0x80) --end; // not in the middle of a character
    return message.substr(0, end);
}

} // namespace

// ---- The library ----

NATIVE(void, initialize)(JNIEnv* env, jobject, jstring version) {
    const std::string message = Try([&] { return CheckVersion(env, version); });
    if (!message.empty()) Throw(env, message.c_str());
    KalvexInitialize();
}

NATIVE(jstring, getProductVersion)(JNIEnv* env, jobject) {
    const char16_t* const version = KalvexGetProductVersionW();
    if (!version) return nullptr;
    const auto length = static_cast<jsize>(std::char_traits<char16_t>::length(version));
    const jstring text = env->NewString(reinterpret_cast<const jchar*>(version), length);
    return HasFailed(env) ? nullptr : text;
}

NATIVE(jboolean, setCMSEngine)(JNIEnv* env, jobject, jstring name) {
    return Try([&] { return KalvexSetCMSEngineW(CText(env, name)); });
}

NATIVE(jboolean, linearizeFile)
(JNIEnv* env, jobject, jstring inPath, jstring password, jstring outPath, jstring userPassword,
 jstring ownerPassword, jint permissions) {
    return Try([&] {
        return PdfLinearizeFileW(CText(env, inPath), CText(env, password), CText(env, outPath),
                                 CText(env, userPassword), CText(env, ownerPassword), permissions);
    });
}

// ---- Documents ----

NATIVE(jboolean, createObject)(JNIEnv* env, jobject object) {
    const KalvexHandle previous = GetHandle(env, object);
    const KalvexHandle handle = KalvexCreateObject();
    if (handle && SetHandle(env, object, handle)) {
        KalvexDestroyObject(previous);
        return true;
    }
    KalvexDestroyObject(handle);
    Throw(env, "The initialization fails.");
    return false;
}

NATIVE(jboolean, destroyObject)(JNIEnv* env, jobject object) {
    const KalvexHandle handle = GetHandle(env, object);
    if (!handle) return false;
    KalvexDestroyObject(handle);
    return SetHandle(env, object, nullptr);
}

NATIVE(jboolean, open)(JNIEnv* env, jobject object, jstring path, jstring password) {
    return Call(GetHandle(env, object), [&](CAPIHandle& api) {
        // However opening fails, nobody must go on with the document before.
        api.Close();
        return KalvexOpenW(&api, CText(env, path), CText(env, password));
    });
}

NATIVE(jboolean, openMem)(JNIEnv* env, jobject object, jbyteArray data, jstring password) {
    if (!data) return false;
    return Call(GetHandle(env, object), [&](CAPIHandle& api) {
        api.Close();
        const CBytes bytes(env, data);
        return KalvexOpenMemW(&api, bytes.GetData(), bytes.GetSize(), CText(env, password));
    });
}

NATIVE(jboolean, close)(JNIEnv* env, jobject object) {
    return KalvexClose(GetHandle(env, object));
}

NATIVE(jboolean, saveAs)
(JNIEnv* env, jobject object, jstring path, jstring userPassword, jstring ownerPassword, jint permissions) {
    return Call(GetHandle(env, object), [&](CAPIHandle& api) {
        return KalvexSaveAsW(&api, CText(env, path), CText(env, userPassword), CText(env, ownerPassword),
                             permissions);
    });
}

NATIVE(jboolean, saveInMemory)(JNIEnv* env, jobject object) {
    return KalvexSaveInMemory(GetHandle(env, object));
}

NATIVE(jbyteArray, getPdf)(JNIEnv* env, jobject object) {
    return Call(GetHandle(env, object), [&](CAPIHandle& api) -> jbyteArray {
        const CByteBuffer* const pdf = KalvexGetPdf(&api);
        if (!pdf) return nullptr;
        if (pdf->size > std::numeric_limits<jsize>::max()) throw std::bad_alloc();
        const auto size = static_cast<jsize>(pdf->size);
        const jbyteArray array = env->NewByteArray(size);
        if (HasFailed(env) || !array) throw std::bad_alloc();
        env->SetByteArrayRegion(array, 0, size, reinterpret_cast<const jbyte*>(pdf->data));
        return array;
    });
}

NATIVE(jint, getPageCount)(JNIEnv* env, jobject object) {
    return KalvexGetPageCount(GetHandle(env, object));
}

NATIVE(jint, getErrorCode)(JNIEnv* env, jobject object) {
    const KalvexHandle handle = GetHandle(env, object);
    return handle ? static_cast<jint>(KalvexGetErrorCode(handle)) : 0;
}

NATIVE(jboolean, listFonts)(JNIEnv* env, jobject object, jstring fileName) {
    return Call(GetHandle(env, object),
                [&](CAPIHandle& api) { return KalvexListFontsW(&api, CText(env, fileName)); });
}

NATIVE(jboolean, listImages)(JNIEnv* env, jobject object, jstring fileName) {
    return Call(GetHandle(env, object),
                [&](CAPIHandle& api) { return KalvexListImagesW(&api, CText(env, fileName)); });
}

NATIVE(jboolean, renameFont)(JNIEnv* env, jobject object, jstring fontName, jstring newName) {
    return Call(GetHandle(env, object), [&](CAPIHandle& api) {
        return KalvexRenameFontW(&api, CText(env, fontName), CText(env, newName));
    });
}

NATIVE(jboolean, unembedFont)(JNIEnv* env, jobject object, jstring fontName) {
    return Call(GetHandle(env, object),
                [&](CAPIHandle& api) { return KalvexUnembedFontW(&api, CText(env, fontName)); });
}

NATIVE(jboolean, setInfoEntry)(JNIEnv* env, jobject object, jstring key, jstring value) {
    return Call(GetHandle(env, object), [&](CAPIHandle& api) {
        return KalvexSetInfoEntryW(&api, CText(env, key), CText(env, value));
    });
}

NATIVE(jboolean, setVersion)(JNIEnv* env, jobject object, jstring version) {
    return Call(GetHandle(env, object),
                [&](CAPIHandle& api) { return KalvexSetVersionW(&api, CText(env, version)); });
}

// ---- Options ----

NATIVE(void, setProfile)(JNIEnv* env, jobject object, jint profile) {
    KalvexSetProfile(GetHandle(env, object), profile);
}

// Spelled so in the class, which programs are compiled against.
#define Java_com_quandrel_zubo_Kalvex_getRemoveRedundantObjects                                              \
    Java_com_quandrel_zubo_Kalvex_getRemoveReduntantObjects

// clang-format off
#define ACCESSORS(Type, Name)                                                                                  \
    NATIVE(Type, get##Name)(JNIEnv* env, jobject object) {                                                     \
        return static_cast<Type>(KalvexGet##Name(GetHandle(env, object)));                                     \
    }                                                                                                          \
    NATIVE(void, set##Name)(JNIEnv* env, jobject object, Type value) {                                         \
        KalvexSet##Name(GetHandle(env, object), value);                                                        \
    }
// clang-format on
#define FLAG(Name, member) ACCESSORS(jboolean, Name)
#define NUMBER(Name, member) ACCESSORS(jint, Name)
#define CHECKED(Name, member) ACCESSORS(jint, Name)
#define DPI(Name, member) ACCESSORS(jfloat, Name)
#define OTHER(Kind, Name) Kind(Name, )
#include "api/options.inc"
