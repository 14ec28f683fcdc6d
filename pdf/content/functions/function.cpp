/*
 * Builds function objects from the objects of a document, and evaluates them for rows of bytes.
 * Create starts a CReader, whose Read applies the limits and looks for streams that are known
 * already, before it passes the object to ReadArray or ReadOne. ReadOne finds the type, domain and
 * range and calls the reader for that type; arrays and type 3 come back to Read for their members.
 * A null pointer stands for failure, and one failed member makes the whole fail. CSharedFunctions
 * outlives the reader and carries the known streams and the remaining allowances from one Create
 * to the next.
 */
#include "pdf/content/functions/function.h"

#include "base/streams/buffered.h"
#include "base/trace.h"
#include "common/checked.h"
#include "common/depthguard.h"
#include "pdf/content/functions/functiontypes.h"

#include <algorithm>
#include <array>
#include <optional>
#include <tuple>

namespace PDF {
namespace {

using CFunctionPtr = std::shared_ptr<CFunction>;
using CIntervals = std::vector<CInterval>;

// Counts single values: the points of the grid times the outputs.
constexpr std::int64_t kMostSamples = 1 << 26;

template <typename... Arguments>
void Report(BSE::TraceSeverity severity, std::string_view format, const Arguments&... arguments) {
    BSE::Trace(severity, "PDF Function", format, arguments...);
}

// Reads the interval at `index` of an array of pairs. What is missing stays as it is.
void ReadInterval(const CObjectPtr& pairs, int index, CInterval& interval) {
    interval.lowest = pairs[2 * index].GetReal(interval.lowest);
    interval.highest = pairs[2 * index + 1].GetReal(interval.highest);
}

// Of inputs or outputs: one without the array, nothing when there are too many.
std::optional<CIntervals> ReadIntervals(const CObjectPtr& pairs) {
    // A number without a partner at the end is ignored: five numbers make two intervals. An empty
    // array gives an empty list, which ReadOne turns down.
    CIntervals intervals(pairs.IsArray() ? static_cast<std::size_t>(pairs.GetSize() / 2) : 1);
    if (intervals.size() >= CFunction::kMostValues) return std::nullopt;
    for (std::size_t i = 0; i < intervals.size(); ++i)
        if (pairs.IsArray()) ReadInterval(pairs, static_cast<int>(i), intervals[i]);
    return intervals;
}

// One bit stream, without gaps between the rows of the grid. Stops where the data end, with ones in place of
// what was missing from the last sample.
std::vector<std::uint32_t> ReadSamples(BSE::CByteStreamPtr data, int bits, std::int64_t count) {
    const auto input = BSE::MakeObject<BSE::CBufferedInputStream>(std::move(data));
    std::vector<std::uint32_t> samples;
    std::uint64_t accumulator = 0;
    int available = 0;
    // Goes on while a whole sample is left over or at least one more byte can be read, so a sample
    // that is cut short by the end still counts.
    for (; count > 0 && (available >= bits || input->PeekByte() >= 0); --count) {
        // With 12 bits the bytes AB CD EF give ABC, keep the four bits of D, and then give DEF. At
        // most 39 bits are pending at once, so the accumulator has room; older bits are masked off
        // below.
        for (; available < bits; available += 8)
            accumulator = accumulator << 8 | (static_cast<unsigned>(input->ReadByte()) & 0xFF);
        available -= bits;
        samples.push_back(static_cast<std::uint32_t>(accumulator >> available & ((1ULL << bits) - 1)));
    }
    return samples;
}

// Builds one function with all that belong to it. They may nest without end, or in a circle, and share parts
// that have to be read each time.
class CReader {
public:
    // A reader serves one Create: its depth and its own count of functions start anew, while
    // `shared` goes on.
    explicit CReader(CSharedFunctions& shared) : m_shared(shared) {}
    CFunctionPtr Read(const CObjectPtr& object);

private:
    CFunctionPtr ReadOne(const CObjectPtr& object);
    CFunctionPtr ReadArray(const CObjectPtr& array);
    CFunctionPtr ReadType0(const CObjectPtr& object, CIntervals domain, CIntervals range);
    CFunctionPtr ReadType2(const CObjectPtr& object, const CInterval& domain, CIntervals range);
    CFunctionPtr ReadType3(const CObjectPtr& object, const CInterval& domain);
    CFunctionPtr ReadType4(const CObjectPtr& object, CIntervals domain, CIntervals range);

    CSharedFunctions& m_shared;
    int m_depth = 0;
    // Bounds the work for one root object. The depth alone wouldn't, since functions with many
    // members can branch at each level.
    int m_functionsLeft = 10000;
};

// Without a FunctionType the other entries decide: a stream is type 0 if it has a Size array and
// otherwise type 4, an integer N means type 2, and a Functions array type 3. -1 is for what can't
// be told.
int GetFunctionType(const CObjectPtr& object) {
    if (const CObjectPtr type = object["FunctionType"]) return type.GetInteger(-1);
    if (object.IsStream()) return object["Size"].IsArray() ? 0 : 4;
    const CObjectPtr exponent = object["N"];
    if (exponent && exponent.IsInteger()) return 2;
    return object["Functions"].IsArray() ? 3 : -1;
}

CFunctionPtr CReader::Read(const CObjectPtr& object) {
    common::DepthGuard level(m_depth, 100);
    // The order matters: what is null or nested too deeply takes nothing from the allowances.
    // Functions that are known already do count.
    if (!object || !level.Ok() || --m_functionsLeft < 0 || !m_shared.functions.Take(1)) return nullptr;
    if (object.IsArray()) return ReadArray(object);
    // Streams with an object number are remembered below; everything else is read anew at each
    // use.
    if (!object.IsStream() || object.GetObjNumber() == 0) return ReadOne(object);

    if (const auto known = m_shared.known.find(object.Get()); known != m_shared.known.end())
        return known->second.function;
    CFunctionPtr function = ReadOne(object);
    // Failures are stored as well, so a broken stream isn't read again. The entry is made after
    // reading, so a stream that contains itself isn't found here and has to be stopped by the
    // depth.
    m_shared.known[object.Get()] = {object, function};
    return function;
}

CFunctionPtr CReader::ReadOne(const CObjectPtr& object) {
    const int type = GetFunctionType(object);
    if (type != 0 && type != 2 && type != 3 && type != 4) {
        Report(BSE::TraceSeverity::Error, "Unknown function type %d", type);
        return nullptr;
    }
    // Without a Domain or Range there is one interval with its default bounds. Too many intervals
    // give no value, and the function fails below.
    auto domain = ReadIntervals(object["Domain"]);
    auto range = ReadIntervals(object["Range"]);
    CFunctionPtr function;
    // The readers may thus count on at least one input and one output. As `type` has one value,
    // the intervals are moved at most once.
    if (domain && range && !domain->empty() && !range->empty()) {
        if (type == 0) function = ReadType0(object, std::move(*domain), std::move(*range));
        if (type == 2) function = ReadType2(object, domain->front(), std::move(*range));
        if (type == 3) function = ReadType3(object, domain->front());
        if (type == 4) function = ReadType4(object, std::move(*domain), std::move(*range));
    }
    if (!function) Report(BSE::TraceSeverity::Error, "Error creating function.");
    return function;
}

CFunctionPtr CReader::ReadArray(const CObjectPtr& array) {
    std::vector<CFunctionPtr> members;
    for (int i = 0; i < array.GetSize(); ++i) {
        const CObjectPtr element = array[i];
        CFunctionPtr member = element.IsDictionary() ? Read(element) : nullptr;
        // The members' single outputs, in the order of the array, become the outputs of the whole.
        if (!member || member->GetOutputCount() != 1 || members.size() == CFunction::kMostValues) {
            Report(BSE::TraceSeverity::Error, "Invalid function array element %d.", i);
            return nullptr;
        }
        // All members are evaluated at the same point, so they must agree on the number of inputs.
        if (!members.empty() && member->GetInputCount() != members.front()->GetInputCount()) {
            Report(BSE::TraceSeverity::Error, "Functions in array not consistent: %d vs. %d inputs.",
                   members.front()->GetInputCount(), member->GetInputCount());
            return nullptr;
        }
        members.push_back(std::move(member));
    }
    return members.empty() ? nullptr : std::make_shared<CFunctionArray>(std::move(members));
}

CFunctionPtr CReader::ReadType0(const CObjectPtr& object, CIntervals domain, CIntervals range) {
    const CObjectPtr sizes = object["Size"];
    const CObjectPtr encode = object["Encode"];
    const CObjectPtr decode = object["Decode"];
    const int bits = object["BitsPerSample"].GetInteger(8);
    if (bits < 1 || bits > 32) return nullptr;

    CType0Function::CTable table;
    // Starts with the outputs and is multiplied by the size of each axis: 3 outputs on a grid of 4
    // by 3 need 36 samples. The limit is checked at each step, before anything is allocated for
    // samples.
    std::int64_t count = static_cast<std::int64_t>(range.size());
    for (int i = 0; i < static_cast<int>(domain.size()); ++i) {
        const std::int32_t size = sizes[i].GetInteger();
        const auto product = common::CheckedMultiply(count, size);
        if (size < 1 || !product || *product > kMostSamples) return nullptr;
        count = *product;
        // Without Encode the domain is spread over the whole axis, from the first sample at 0 to
        // the last at size - 1. The default is set first because ReadInterval keeps what the array
        // doesn't supply.
        table.axes.push_back({size, {0, size - 1.0}});
        if (encode.IsArray()) ReadInterval(encode, i, table.axes.back().encode);
    }
    // Decode falls back to the range, interval by interval. This is a copy because the range
    // itself is still needed for the function.
    table.decode = range;
    for (int j = 0; j < static_cast<int>(range.size()); ++j)
        if (decode.IsArray()) ReadInterval(decode, j, table.decode[static_cast<std::size_t>(j)]);

    const BSE::CByteStreamPtr data = object.GetDecodedStream();
    if (!data.IsValid()) return nullptr;
    // One more than there is room for shows that they don't fit.
    const auto room = static_cast<std::int64_t>(m_shared.samples.GetRest());
    table.samples = ReadSamples(data, bits, std::min(count, room + 1));
    // What stands for the upper end of Decode: 255 for 8 bits. The shift needs 64 bits, since 32
    // is a permitted width.
    table.greatestSample = static_cast<std::uint32_t>((1ULL << bits) - 1);
    // Data that end early are accepted as long as they hold one sample, so the table may be
    // shorter than its grid.
    if (table.samples.empty()) return nullptr;
    // Charged by what was read, not by what the grid promises.
    if (!m_shared.samples.Take(table.samples.size())) {
        std::ignore =
            m_shared.functions.Take(UINT64_MAX); // the document is too costly, and tells it by these
        return nullptr;
    }
    return std::make_shared<CType0Function>(std::move(domain), std::move(range), std::move(table));
}

CFunctionPtr CReader::ReadType2(const CObjectPtr& object, const CInterval& domain, CIntervals range) {
    const CObjectPtr from = object["C0"];
    const CObjectPtr to = object["C1"];
    // Range is optional for this type, so a longer C0 may set the number of outputs: three values
    // in C0 and no Range give three outputs. The added intervals have default bounds.
    if (range.size() == 1 && from.IsArray() && from.GetSize() > 1)
        range.resize(static_cast<std::size_t>(from.GetSize()));
    // Needed again although ReadIntervals has checked, because C0 may just have enlarged the
    // range.
    if (range.size() > CFunction::kMostValues) return nullptr;
    // The defaults lead from 0 to 1, and also fill in for missing elements: a C1 of [0.5] with
    // three outputs becomes 0.5, 1, 1.
    std::vector<double> c0(range.size(), 0.0);
    std::vector<double> c1(range.size(), 1.0);
    for (int j = 0; j < static_cast<int>(range.size()); ++j) {
        const auto place = static_cast<std::size_t>(j);
        if (from.IsArray()) c0[place] = from[j].GetReal(0.0);
        if (to.IsArray()) c1[place] = to[j].GetReal(1.0);
    }
    return std::make_shared<CType2Function>(domain, std::move(range), object["N"].GetReal(), std::move(c0),
                                            std::move(c1));
}

CFunctionPtr CReader::ReadType3(const CObjectPtr& object, const CInterval& domain) {
    const CObjectPtr functions = object["Functions"];
    const CObjectPtr bounds = object["Bounds"];
    const CObjectPtr encode = object["Encode"];
    const int count = functions.IsArray() ? functions.GetSize() : 0;
    if (count == 0) return nullptr;
    // Wrong lengths are reported and tolerated; the loop below copes with arrays that are too
    // short or too long.
    if (bounds.IsArray() && bounds.GetSize() + 1 != count)
        Report(BSE::TraceSeverity::Information, "Inconsistent Bounds size with respect to Functions.");
    if (encode.IsArray() && encode.GetSize() / 2 != count)
        Report(BSE::TraceSeverity::Information, "Inconsistent Encode size with respect to Functions.");

    std::vector<CType3Function::CPart> parts;
    double start = domain.lowest;
    for (int i = 0; i < count; ++i) {
        CType3Function::CPart part{Read(functions[i]), {}, {0, 1}};
        // The parts share one input and take turns in giving the outputs, so each must have a
        // single input and as many outputs as the first.
        if (!part.function || part.function->GetInputCount() != 1) return nullptr;
        if (!parts.empty() && part.function->GetOutputCount() != parts.front().function->GetOutputCount())
            return nullptr;
        // The last part has no bound of its own and ends with the domain: 0 to 1 with the bounds
        // 0.3 and 0.7 gives 0 to 0.3, 0.3 to 0.7 and 0.7 to 1. If a bound is missing, its part
        // reaches to the end of the domain, and those after it start there.
        const bool hasBound = i + 1 < count && bounds.IsArray() && i < bounds.GetSize();
        part.bounds = {start, hasBound ? bounds[i].GetReal() : domain.highest};
        start = part.bounds.highest;
        if (encode.IsArray()) ReadInterval(encode, i, part.encode);
        parts.push_back(std::move(part));
    }
    return std::make_shared<CType3Function>(domain, std::move(parts));
}

CFunctionPtr CReader::ReadType4(const CObjectPtr& object, CIntervals domain, CIntervals range) {
    CCalculator program(object.GetDecodedStream());
    // A program that was cut off at the limits is refused, whereas one that ends at an unknown
    // word is used as far as it goes.
    if (program.IsTooLarge()) return nullptr;
    return std::make_shared<CType4Function>(std::move(domain), std::move(range), std::move(program));
}

unsigned char ToByte(double value, const CInterval& interval) {
    const double scaled = (value - interval.lowest) / (interval.highest - interval.lowest) * 255.0;
    // Written as a negation so that NaN gives 0 too, for example when value and both bounds are
    // equal. Both limits are applied before the conversion, which is undefined for values that
    // don't fit. Fractions are cut: 0.5 of 0 to 1 is 127.5 and gives 127.
    if (!(scaled > 0)) return 0;
    return scaled < 255 ? static_cast<unsigned char>(scaled) : 255;
}

} // namespace

std::shared_ptr<CFunction> CFunction::Create(const CObjectPtr& object, CSharedFunctions& shared) {
    return CReader(shared).Read(object);
}

void CFunction::Evaluate8(const unsigned char* in, std::span<const CInterval> inputs, unsigned char* out,
                          std::span<const CInterval> outputs, std::size_t count) {
    std::array<double, kMostValues> point;
    std::array<double, kMostValues> result;
    // The bytes of a point lie side by side, and both pointers run on from point to point. A byte
    // covers its input interval from 0 to 255: 51 in an interval from 0 to 1 is 0.2. Both spans
    // need an interval for each input or output.
    for (; count > 0; --count) {
        for (std::size_t i = 0; i < GetInputCount(); ++i)
            point[i] = (inputs[i].highest - inputs[i].lowest) * *in++ / 255.0 + inputs[i].lowest;
        Evaluate(point.data(), result.data());
        for (std::size_t j = 0; j < GetOutputCount(); ++j) *out++ = ToByte(result[j], outputs[j]);
    }
}

} // namespace PDF
