// A numbered object of one file. All references to a number share one CIndirectObject, which the file's
// cross-reference table holds.
#pragma once

#include "pdf/core/object.h"

namespace PDF {

class CRecentValues;

// Reads its value when somebody asks for it, and lets go of it when only the table still holds the object. An
// object is stored (has a place in its file), loaded (has its value too) or dirty (new or changed: the value
// lives in memory alone until Store writes it).
//
// Edits through this object mark it dirty. Editing a dictionary nested in its value does not: call SetDirty.
class CIndirectObject final : public CObject, public BSE::IErrorContext {
public:
    static constexpr std::int64_t kNoPosition = -1;

    CIndirectObject(CObjectId id, CFile* file, std::int64_t position);
    ~CIndirectObject() override;

    std::int32_t Release() override;

    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Indirect; }
    [[nodiscard]] BSE::IErrorContext* GetErrorContext() override { return this; }

    [[nodiscard]] bool IsBoolean() override;
    [[nodiscard]] bool IsInteger() override;
    [[nodiscard]] bool IsReal() override;
    [[nodiscard]] bool IsString() override;
    [[nodiscard]] bool IsName() override;
    [[nodiscard]] bool IsArray() override;
    [[nodiscard]] bool IsDictionary() override;
    [[nodiscard]] bool IsStream() override;
    [[nodiscard]] bool IsIndirect() const override { return true; }

    [[nodiscard]] bool GetBooleanValue() override;
    [[nodiscard]] std::int32_t GetIntegerValue() override;
    [[nodiscard]] double GetRealValue() override;
    [[nodiscard]] const CString& GetStringValue() override;
    [[nodiscard]] std::string_view GetName() override;

    [[nodiscard]] CObjectPtr operator[](std::string_view key) override;
    [[nodiscard]] int GetBegin() override;
    [[nodiscard]] int GetNext(int position) override;
    [[nodiscard]] int GetEnd() override;
    [[nodiscard]] std::string_view GetKey(int position) override;
    [[nodiscard]] CObjectPtr GetValue(int position) override;
    void AddEntry(std::string_view key, const CObjectPtr& value) override;
    void DeleteEntry(std::string_view key) override;

    [[nodiscard]] int GetSize() override;
    [[nodiscard]] CObjectPtr operator[](int index) override;
    void SetAt(int index, const CObjectPtr& value) override;
    void Add(const CObjectPtr& value) override;
    void SetSize(int count) override;
    void Insert(int index) override;
    void Delete(int index) override;

    [[nodiscard]] BSE::CByteStreamPtr GetStream() override;
    [[nodiscard]] BSE::CByteStreamPtr GetStoredStream() override;

    [[nodiscard]] std::uint32_t GetObjNumber() override { return m_id.number; }
    [[nodiscard]] std::uint32_t GetGenNumber() override { return m_id.generation; }
    [[nodiscard]] CObjectId GetId() const { return m_id; }
    [[nodiscard]] CFile* GetFile() override { return m_file; }
    // The place in the file, counted from its header.
    [[nodiscard]] std::int64_t Tell() override { return m_position; }
    // Records the place here and in the file's table; the object is clean then.
    void Seek(std::int64_t position);

    [[nodiscard]] CObjectPtr GetValueObject() override;
    bool SetValueObject(const CObjectPtr& value) override;
    [[nodiscard]] CObjectPtr GetStreamObject() override;
    bool SetStreamObject(const CObjectPtr& stream) override;
    [[nodiscard]] bool IsDirty() const override { return m_position < 0; }
    void SetDirty(bool dirty) override;
    bool Store(bool referencedFirst) override;
    bool Lock() override;
    bool Unlock() override;
    [[nodiscard]] bool IsLocked() const override { return m_lockCount > 0; }
    bool Load() override;
    void Unload() override;
    [[nodiscard]] BSE::CByteStreamPtr OnGetDecodedStream() override;
    [[nodiscard]] BSE::CByteStreamPtr OnGetEncodeFilter(std::string_view filter,
                                                        const CObjectPtr& parameters) override;
    bool Encode(BSE::CByteStreamPtr data, std::string_view filter, const CObjectPtr& parameters) override;

    [[nodiscard]] ISemanticObject* GetSemanticObject() override { return m_semanticObject; }
    void SetSemanticObject(ISemanticObject* object) override { m_semanticObject = object; }
    [[nodiscard]] bool IsSameObject(const CObjectPtr& other) override;

    // The error context: to the file, with the object's number added.
    [[nodiscard]] BSE::CErrorHandler* GetErrorHandler() override;
    void Report(BSE::CErrorPtr error) override;
    void ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) override;
    void AddContext(BSE::IError& error) override;

    // For the file, which fills the object without making it dirty.
    void SetLoaded(CObjectPtr value, CObjectPtr stream);
    [[nodiscard]] bool IsLoaded() const { return m_isLoaded; }
    // For the table, when the file closes: drops the value and forgets the file. Whoever still holds the
    // object finds it empty.
    void Detach();

private:
    friend CRecentValues;
    static constexpr std::int32_t kNotRecent = -1;
    static constexpr std::int32_t kWaiting = -2;

    CObject* LoadedValue();
    void Read();
    void TakeReferencedValue();
    template <typename T>
    CObject& EditValue();

    std::int64_t m_position;
    CFile* m_file;
    CObjectPtr m_value;
    CObjectPtr m_stream;
    ISemanticObject* m_semanticObject = nullptr;
    CObjectId m_id;
    std::int32_t m_lockCount = 0;
    std::int32_t m_recentSlot = kNotRecent; // among the file's recent values
    bool m_isLoaded = false;                // a null value has been read too
    bool m_isLoading = false;
};

} // namespace PDF
