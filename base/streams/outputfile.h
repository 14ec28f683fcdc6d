// Files that take the place of older ones.
#pragma once

#include "base/streams/filestream.h"

namespace BSE {

// Writes a file that nobody sees before it is complete: write to the stream, finish what is stacked on it,
// then Commit. Until then, and for ever without a Commit that succeeds, what stood at the path stays as it
// is.
//
// A new file keeps owner and permissions of the one it replaces, and a link goes on leading to it. Devices,
// pipes and the standard output can't be replaced: they receive the data as they are written, and their
// stream isn't seekable.
class COutputFile {
public:
    // Everything that the system can refuse beforehand is refused here: a folder, a file without the right to
    // write it, one that this process reads. The file isn't valid then.
    explicit COutputFile(std::u16string_view path);

    [[nodiscard]] bool IsValid() const { return m_stream.IsValid(); }
    // Also for reading back, where it is seekable.
    [[nodiscard]] const CByteStreamPtr& GetStream() const { return m_stream; }
    // False when something of the data didn't arrive. Nothing can be written behind it.
    bool Commit();
    // Why it isn't valid, or the data didn't arrive; 0 when the system had nothing to say.
    [[nodiscard]] platform::Code GetErrorCode() const {
        return m_error != platform::NoError ? m_error : m_file->LastError();
    }

private:
    bool Fail(platform::Code code);

    std::u16string m_path;
    std::shared_ptr<platform::File> m_file = std::make_shared<platform::File>();
    CByteStreamPtr m_stream;
    bool m_isPutInPlace = false;
    platform::Code m_error = platform::NoError;
};

// PDF_E_FILECREATE, with the system's reason where there is one.
void ReportUnwrittenFile(IErrorContext* context, platform::Code reason);

} // namespace BSE
