// Walks over object graphs: copying them into another file, or boiling them down to a digest.
#pragma once

#include "base/hash.h"
#include "pdf/core/indirect.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace PDF {

// One operation for each kind of object. Every visit returns an object: the visited one or what takes its
// place.
class CObjectTraverser {
public:
    virtual ~CObjectTraverser() = default;

    // Calls the operation for the object's kind. An empty pointer comes back as it is.
    virtual CObjectPtr Traverse(const CObjectPtr& object);

protected:
    virtual CObjectPtr Boolean(const CObjectPtr& object) = 0;
    virtual CObjectPtr Integer(const CObjectPtr& object) = 0;
    virtual CObjectPtr Real(const CObjectPtr& object) = 0;
    virtual CObjectPtr String(const CObjectPtr& object) = 0;
    virtual CObjectPtr Name(const CObjectPtr& object) = 0;
    // The plain walk: all elements or entries in order; the container itself comes back.
    virtual CObjectPtr Dictionary(const CObjectPtr& object);
    virtual CObjectPtr Array(const CObjectPtr& object);
    virtual CObjectPtr Stream(const CObjectPtr& object) { return object; }
    virtual CObjectPtr Indirect(const CObjectPtr& object) = 0;

    virtual CObjectPtr ArrElement(const CObjectPtr& array, int index, const CObjectPtr& element);
    virtual CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key, const CObjectPtr& value);
};

// Copies what an object reaches from one file into another. Each indirect object is copied once, written to
// the target as soon as it is complete, and dropped from memory. Stream data are shared until they are
// written.
//
// Derived copiers leave out or replace parts in the hooks for elements and entries. Objects that nest deeper
// than the stack should hold are completed when the outermost Traverse ends.
class CObjectCopier : public CObjectTraverser {
public:
    CObjectCopier(CFile& source, CFile& target) { SetFiles(source, target); }

    CObjectPtr Traverse(const CObjectPtr& object) override;
    [[nodiscard]] CObjectPtr Copy(const CObjectPtr& object) { return Traverse(object); }

    // Off: copies stay in memory, dirty, until somebody stores them.
    void SetStore(bool store) { m_store = store; }
    [[nodiscard]] CFile& GetSource() const { return *m_source; }
    [[nodiscard]] CFile& GetTarget() const { return *m_target; }

protected:
    // Copies nothing before SetFiles. Closing either file ends what SetFiles has set up.
    CObjectCopier() = default;
    void SetFiles(CFile& source, CFile& target);

    CObjectPtr Boolean(const CObjectPtr& object) override { return object; }
    CObjectPtr Integer(const CObjectPtr& object) override { return object; }
    CObjectPtr Real(const CObjectPtr& object) override { return object; }
    CObjectPtr String(const CObjectPtr& object) override { return object; }
    CObjectPtr Name(const CObjectPtr& object) override { return object; }
    CObjectPtr Dictionary(const CObjectPtr& object) override;
    CObjectPtr Array(const CObjectPtr& object) override;
    CObjectPtr Indirect(const CObjectPtr& object) override;
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override;
    // The copy of a stream, complete but not yet written.
    virtual void FinishStream(const CIndirectPtr&) {}

private:
    struct Postponed {
        CIndirectPtr source;
        CObjectLock target;
    };
    void CopyValue(const CIndirectPtr& source, CObjectLock target);

    CFile* m_source = nullptr;
    CFile* m_target = nullptr;
    bool m_store = true;
    int m_depth = 0;
    std::vector<Postponed> m_postponed;
};

// Describes an object by bytes that don't depend on the order of dictionary keys, on Name entries or on
// object numbers: equal objects give equal bytes. Each indirect object is digested once and then stands as a
// 32-bit key.
class CObjectDigestComputer : public CObjectTraverser {
public:
    CObjectPtr Traverse(const CObjectPtr& object) override;

    static constexpr std::uint32_t kNone = 0xFFFFFFFF;
    struct Record {
        std::uint32_t number = 0;
        // The object itself once digested; later the first of its equals.
        std::uint32_t representative = kNone;
        std::uint32_t key = 0;
    };

    // Where the bytes go; null for nowhere.
    void SetOutput(BSE::CHashFunction* output) { m_output = output; }

protected:
    // The record of an object number; null leaves references to it out.
    virtual Record* LookupObject(std::uint32_t number) = 0;

    CObjectPtr Boolean(const CObjectPtr& object) override;
    CObjectPtr Integer(const CObjectPtr& object) override;
    CObjectPtr Real(const CObjectPtr& object) override;
    CObjectPtr String(const CObjectPtr& object) override;
    CObjectPtr Name(const CObjectPtr& object) override;
    CObjectPtr Dictionary(const CObjectPtr& object) override;
    CObjectPtr Array(const CObjectPtr& object) override;
    CObjectPtr Stream(const CObjectPtr& object) override;
    CObjectPtr Indirect(const CObjectPtr& object) override;

    void Write(std::string_view bytes);
    void Write(std::uint32_t value);

private:
    BSE::CHashFunction* m_output = nullptr;
    int m_depth = 0;
};

} // namespace PDF
