#include "optimizer/storeddata.h"

#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"

#include <utility>

namespace PDF {
namespace {

// Attached films may be too large for the memory.
BSE::CByteStreamPtr MakeTarget(std::int64_t size) {
    constexpr std::int64_t mostInMemory = 64 << 20;
    if (size > mostInMemory)
        if (auto file = BSE::MakeObject<BSE::CTempFileStream>(); file->IsValid()) return file;
    return BSE::MakeObject<BSE::CMemoryStream>();
}

// Null where that saves nothing.
BSE::CByteStreamPtr Compress(const BSE::CByteStreamPtr& data, std::uint64_t count, std::int64_t size) {
    const BSE::CByteStreamPtr target = MakeTarget(size);
    const BSE::CByteStreamPtr encoder =
        BSE::MakeObject<BSE::CFlateEncodeFilter>(target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
    data->Rewind();
    if (!encoder->CopyFrom(data.Get(), count) || !encoder->Finish()) return nullptr;
    // The encoder has counted what it took.
    return target->GetLength() + kFilterCost < encoder->GetLength() ? target : nullptr;
}

} // namespace

CStoredData::CStoredData(const BSE::CByteStreamPtr& data, std::int64_t size) : stream(data) {
    // The beginning of films and archives tells that trying them would only take time.
    constexpr std::uint64_t beginning = 1 << 20;
    if (std::cmp_greater(size, 4 * beginning) && !Compress(data, beginning, 0)) return;
    const BSE::CByteStreamPtr compressed = Compress(data, BSE::kToEnd, size);
    if (!compressed) return;
    stream = compressed;
    isCompressed = true;
}

void CStoredData::PutInto(const CIndirectPtr& object) const {
    if (isCompressed) object.AddEntry("Filter", Make<CNameObject>("FlateDecode"));
    object->SetStreamObject(Make<CStreamObject>(stream));
}

} // namespace PDF
