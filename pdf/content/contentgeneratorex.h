// Writes content streams and leaves out what changes nothing.
#pragma once

#include "pdf/content/contentgenerator.h"
#include "pdf/content/graphicsstate.h"
#include "pdf/content/resources.h"

#include <string_view>

namespace PDF {

// Setters only note what is wanted. An operator that paints or shows text first writes what differs from the
// state that the content written so far has established. Resources go by the caller's names, which must stand
// in the resources already, or get new names there.
class CContentGeneratorEx : public CContentGenerator {
public:
    CContentGeneratorEx(IContentDocument& document, const CObjectPtr& resources, BSE::CByteStreamPtr output);

    // For forms, which start from a state that isn't known here: only what the caller sets is written.
    void ResetStates();

    // The interface that the content copier drives belongs to its author; see the operations of
    // CContentParser for what arrives.
};

} // namespace PDF
