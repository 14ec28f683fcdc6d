// Where a file is built, and how it reaches its reader.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/stream.h"

namespace PDL {
struct PDProtection;
}

namespace PDF {

// A new file is built aside and delivered when it is complete, or written straight into its stream. An update
// always goes into the stream of the file.
class CFileTarget {
public:
    // Nothing is written.
    CFileTarget() = default;
    [[nodiscard]] static CFileTarget WriteTo(BSE::CByteStreamPtr stream);
    // A null stream leaves the finished file in memory. An invalid one gives an invalid target.
    [[nodiscard]] static CFileTarget BuildFor(BSE::CByteStreamPtr stream);

    // What the file is written into, and read back from.
    [[nodiscard]] const BSE::CByteStreamPtr& GetOutput() const { return m_output; }
    [[nodiscard]] bool IsValid() const { return m_output.IsValid(); }

    // For a finished file: false, and reported, when the stream didn't get all of it.
    bool Deliver(BSE::IErrorContext& errors) const;
    // The same, rearranged for fast display over a network. What can't be rearranged is delivered as it was
    // written, and reported.
    bool DeliverLinearized(const PDL::PDProtection& protection, BSE::IErrorContext& errors) const;
    // With the system's own reason, such as a full disk, where there is one.
    static void ReportWriteError(const BSE::CByteStreamPtr& stream, BSE::IErrorContext& errors);

private:
    BSE::CByteStreamPtr m_output;
    BSE::CByteStreamPtr m_stream; // receives what was built aside
};

} // namespace PDF
