#include "optimizer/storeddata.h"

#include "base/filters/filternames.h"
#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "optimizer/datasize.h"
#include "pdf/core/filterfactory.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"

#include <algorithm>
#include <utility>

namespace PDF {
namespace {

// Attached films may be too large for the memory.
constexpr std::int64_t kMostInMemory = 64 << 20;

BSE::CByteStreamPtr MakeTarget(std::int64_t size) {
    if (size > kMostInMemory) return BSE::MakeObject<BSE::CTempFileStream>();
    return BSE::MakeObject<BSE::CMemoryStream>();
}

// Null where that saves nothing.
BSE::CByteStreamPtr Compress(const BSE::CByteStreamPtr& data, std::int64_t size) {
    const BSE::CByteStreamPtr target = MakeTarget(size);
    const BSE::CByteStreamPtr encoder =
        BSE::MakeObject<BSE::CFlateEncodeFilter>(target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
    data->Rewind();
    if (!encoder->CopyFrom(data.Get(), BSE::kToEnd) || !encoder->Finish()) return nullptr;
    // The encoder has counted what it took.
    return target->GetLength() + kFilterCost < encoder->GetLength() ? target : nullptr;
}

class CFaults final : public BSE::CBasicErrorContext {
public:
    void Report(BSE::CErrorPtr) override { areFound = true; }
    bool areFound = false;
};

// What a copy refers to is given its value later where it lies behind many references or leads back to the
// copy.
bool HasValue(const CObjectPtr& object) {
    return !object.IsIndirect() || !object.GetIndirect()->IsLocked();
}

// Behind a predictor, LZW may do better than Flate without one.
bool IsWeak(BSE::FilterKind kind, const CObjectPtr& parameters) {
    using enum BSE::FilterKind;
    return kind == AsciiHex || kind == Ascii85 || kind == RunLength ||
           (kind == Lzw && parameters["Predictor"].GetInteger(1) <= 1);
}

} // namespace

CStoredData::CStoredData(const BSE::CByteStreamPtr& data, std::int64_t size) : stream(data) {
    if (!BSE::MayShrink(*data, size)) return;
    const BSE::CByteStreamPtr compressed = Compress(data, size);
    if (!compressed) return;
    stream = compressed;
    isCompressed = true;
}

void CStoredData::PutInto(const CIndirectPtr& object) const {
    if (isCompressed) {
        object.DeleteEntry("DecodeParms"); // some writers give plain data some
        object.AddEntry("Filter", Make<CNameObject>("FlateDecode"));
    }
    object->SetStreamObject(Make<CStreamObject>(stream));
}

void UndoWeakFilters(const CIndirectPtr& object, common::Budget& budget) {
    constexpr int mostFilters = 8; // nobody needs more
    const CObjectPtr filters = object["Filter"];
    const CObjectPtr parameters = object["DecodeParms"];
    bool isKnown = HasValue(parameters);
    const int all = filters.IsArray() ? filters.GetSize() : 1;
    BSE::CByteStreamPtr decoded = object.GetStream();
    if (!decoded || !decoded->Rewind()) return;
    // What holds far more than it seems stays as it is.
    const std::int64_t size = GetDataSize(object);
    const auto most = static_cast<std::uint64_t>(std::max(size, kMostInMemory));
    CFaults faults;
    CStoredData stored;
    int weak = 0;
    for (; weak < std::min(all, mostFilters); ++weak) {
        const CObjectPtr filter = filters.IsArray() ? filters[weak] : filters;
        const CObjectPtr own = parameters.IsArray() ? parameters[weak] : all == 1 ? parameters : CObjectPtr();
        isKnown &= HasValue(own);
        const BSE::FilterKind kind = BSE::FindFilter(filter.GetName()).kind;
        if (!IsWeak(kind, own)) break;
        const auto getParameter = [&](std::string_view key, std::int32_t otherwise) {
            isKnown &= HasValue(own[key]);
            return own[key].GetInteger(otherwise);
        };
        decoded = BSE::CreatePlainDecodeFilter(decoded, kind, getParameter, &faults);
        if (!isKnown) return;
        // Each filter pays for its own data: the next one may make nothing of very many.
        stored.stream = MakeTarget(size);
        const bool isWhole = stored.stream->CopyFrom(decoded.Get(), std::min(budget.GetRest(), most) + 1);
        const auto length = static_cast<std::uint64_t>(stored.stream->GetLength());
        if (!budget.Take(length) || length > most || !isWhole || faults.areFound) return;
        decoded = stored.stream;
        decoded->Rewind();
    }
    if (weak == 0) return;
    if (weak == all) stored = CStoredData(stored.stream);
    if (stored.GetSize() >= size + kFilterCost) return;
    DropFirstFilters(object, weak);
    stored.PutInto(object);
}

} // namespace PDF
