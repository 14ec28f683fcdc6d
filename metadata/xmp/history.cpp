/*
 * Stamps metadata with a fresh identifier and, depending on the mode and on what is there already,
 * appends one history entry for each event.
 */
#include "metadata/xmp/history.h"

#include "base/library.h"
#include "base/unicode.h"
#include "metadata/xmp/namespaces.h"

namespace XMP {

namespace {

CArray& GetHistory(CMeta& meta) {
    if (auto* history = dynamic_cast<CArray*>(meta.GetProperty(Ns::xmpMM, "History"))) return *history;
    return static_cast<CArray&>(*meta.SetProperty(Ns::xmpMM, "History", meta.NewArray(ArrayKind::Seq)));
}

} // namespace

void RecordHistory(CMeta& meta, HistoryMode mode, std::span<const CHistoryEvent> events,
                   std::string_view softwareAgent, const BSE::CDate& when) {
    // Both questions must be asked before anything is written, because the identifier set below
    // would make the second one true.
    const bool hasHistory = meta.GetProperty(Ns::xmpMM, "History");
    const bool isKept = hasHistory || meta.GetProperty(Ns::xmpMM, "InstanceID");
    if (mode == HistoryMode::Maintain && !isKept) return;
    if (meta.GetPrefix(Ns::xmpMM).empty()) meta.SetPrefix(Ns::xmpMM, "xmpMM");
    const std::string identifier = "urn:uuid:" + BSE::ToUtf8(BSE::CreateUuidString());
    meta.SetText(Ns::xmpMM, "InstanceID", identifier);
    // In Maintain mode, metadata with only an InstanceID get a new one but no history, and those
    // with a History get both.
    if (events.empty() || (mode == HistoryMode::Maintain && !hasHistory)) return;

    meta.SetPrefix(Ns::stEvt, "stEvt");
    CArray& history = GetHistory(meta);
    for (const CHistoryEvent& event : events) {
        auto entry = meta.NewStructure();
        entry->SetText(Ns::stEvt, "action", event.action);
        // Compares addresses, so an earlier event with the same content doesn't match. The loop
        // variable must stay a reference for this.
        if (&event == &events.back()) entry->SetText(Ns::stEvt, "instanceID", identifier);
        if (!event.parameters.empty()) entry->SetText(Ns::stEvt, "parameters", event.parameters);
        if (!softwareAgent.empty()) entry->SetText(Ns::stEvt, "softwareAgent", softwareAgent);
        entry->SetProperty(Ns::stEvt, "when", meta.NewDate(when));
        history.Append(std::move(entry));
    }
}

} // namespace XMP
