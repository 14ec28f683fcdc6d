#pragma once

#include "metadata/xmp/tree.h"

#include <span>
#include <string>

namespace XMP {

struct CHistoryEvent {
    std::string action;
    std::string parameters; // empty for none
};

enum class HistoryMode {
    Maintain, // only where the metadata have an identifier or a history already
    Always,
};

// Gives the metadata a new xmpMM:InstanceID, as every saved version must have, and adds the events to
// xmpMM:History. The last of them names the new identifier.
void RecordHistory(CMeta& meta, HistoryMode mode, std::span<const CHistoryEvent> events,
                   std::string_view softwareAgent, const BSE::CDate& when);

} // namespace XMP
