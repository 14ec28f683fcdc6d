/*
 * Implements the C interface: each function checks its arguments, then hands the work to the
 * objects that the handle owns. The caller's callbacks live in a host, a block taken directly from
 * the alloc callback, which the handle and its parts use and which therefore has to be freed last.
 * A compression builds up a file row by row; ending it can move that file into a document handle,
 * and the host goes along. Exceptions are turned into result codes before they reach the caller.
 */
#include "codecs/jbig2/jb2.h"

#include <cstring>
#include <exception>

#include "codecs/jbig2/compress.h"
#include "codecs/jbig2/export.h"
#include "codecs/jbig2/file.h"
#include "codecs/jbig2/page.h"

using namespace jbig2;

// Both handles start with their tag, which tells them apart from each other and from anything else.
struct JB2_Compress_Handle {
    // The properties are allocated through the host's memory, so the host has to be complete
    // before a handle is made.
    explicit JB2_Compress_Handle(JB2_Host& host)
        : host(&host), properties(JB2_New<JB2_Compress_Properties>(host.memory, host)) {}

    // IsValid compares exactly these four bytes, without a terminator, so the initialiser and the
    // comparison have to change together.
    char tag[4] = {'p', 'm', 'c', 'j'};
    // Not owned: DestroyHost frees it separately once the handle is gone, or a document takes it
    // over.
    JB2_Host* host;
    JB2_Ptr<JB2_Compress_Properties> properties;
};

struct JB2_Document_Handle {
    explicit JB2_Document_Handle(JB2_Host& host) : host(&host) {}

    char tag[4] = {'c', 'e', 'd', 'j'};
    JB2_Host* host;
    // The parts are declared in order of dependence: the file is opened on the source and the
    // properties are built on the file. Members are destroyed in reverse, so each part goes before
    // the one it uses.
    JB2_Ptr<JB2_Read_Data> source; // none for a document made from a compression
    JB2_Ptr<JB2_File> file;
    JB2_Ptr<JB2_Decompress_Properties> properties;
};

namespace {

// The null test has to come first because memcmp reads through the pointer.
bool IsValid(const JB2_Compress_Handle* handle) {
    return handle != nullptr && std::memcmp(handle->tag, "pmcj", 4) == 0;
}
bool IsValid(const JB2_Document_Handle* handle) {
    return handle != nullptr && std::memcmp(handle->tag, "cedj", 4) == 0;
}

// Nothing may throw through the interface. The only exceptions inside are those of containers without memory.
template <class Step>
std::int32_t Guard(Step&& step) {
    try {
        return step();
    } catch (const std::exception&) {
        // Each standard exception gets this code, whatever its type, and no message is sent from
        // here.
        return JB2_ERROR_OUT_OF_MEMORY;
    }
}

JB2_Host* CreateHost(JB2_Alloc_Callback alloc, void* allocContext, JB2_Free_Callback free, void* freeContext,
                     JB2_Message_Callback message, void* messageContext) {
    // The host's own memory object doesn't exist yet, so the callback is called directly and the
    // host is constructed in place in the block.
    void* block = alloc(sizeof(JB2_Host), allocContext);
    if (block == nullptr) return nullptr;
    return new (block) JB2_Host{{alloc, allocContext, free, freeContext}, {message, messageContext}};
}

// Destroys the host last of all; the result is the first failure of the caller's free callback.
std::int32_t DestroyHost(JB2_Host* host) {
    // The pending result has to be fetched first: the memory object that keeps it lies inside the
    // block that the next call frees.
    std::int32_t result = host->memory.TakeFreeResult();
    const std::int32_t last = host->memory.FreeItself(host);
    return result != JB2_SUCCESS ? result : last;
}

// Puts the raw pointer back under a JB2_Ptr so that the handle is destroyed and freed through the
// host's memory. That memory belongs to the host and not to the handle, so it outlives this step.
// The caller's pointer ends up null.
template <class Handle>
void FreeHandle(Handle*& handle) {
    JB2_Ptr<Handle>(handle, JB2_Deleter{&handle->host->memory}).reset();
    handle = nullptr;
}

// Frees one part of a handle; the caller's free callback may object.
template <class Part>
void FreePart(JB2_Host& host, JB2_Ptr<Part>& part, const char* failure, std::int32_t& result) {
    // A deleter can't return a code, so what the free callback answered is fetched from the host's
    // memory afterwards.
    part.reset();
    const std::int32_t freed = host.memory.TakeFreeResult();
    if (freed == JB2_SUCCESS) return;
    host.message.Fail(freed, "%s", failure);
    // Each failure is reported as a message, but only the first one becomes the result.
    if (result == JB2_SUCCESS) result = freed;
}

// Moves the finished file out of the compression into a new document on the same host. Until
// release() the new handle is owned by `made`, so an early return destroys whatever was built, and
// `*document` is written only on success.
std::int32_t StartDocumentFromCompression(JB2_Document_Handle** document, JB2_Compress_Handle& compression) {
    JB2_Host& host = *compression.host;
    JB2_Ptr<JB2_Document_Handle> made;
    const std::int32_t result = JB2_Try_Alloc(host, "Unable to allocate document handle!", [&] {
        made = JB2_New<JB2_Document_Handle>(host.memory, host);
        made->file = compression.properties->Take_File();
        // The properties are built on the file, so without one they are left out and the check
        // after the allocation step reports it.
        if (made->file != nullptr)
            made->properties = JB2_New<JB2_Decompress_Properties>(host.memory, *made->file);
    });
    if (result != JB2_SUCCESS) return result;
    if (made->file == nullptr) return JB2_ERROR_NULL_ARGUMENT;
    *document = made.release();
    return JB2_SUCCESS;
}

} // namespace

std::int32_t JB2_Compress_Start(JB2_Compress_Handle** handle, JB2_Alloc_Callback alloc, void* alloc_context,
                                JB2_Free_Callback free, void* free_context, JB2_Message_Callback message,
                                void* message_context) {
    // No host exists during these checks, so they return bare codes without a message.
    if (handle == nullptr) return JB2_ERROR_INVALID_HANDLE;
    if (alloc == nullptr) return JB2_ERROR_NO_ALLOC_CALLBACK;
    if (free == nullptr) return JB2_ERROR_NO_FREE_CALLBACK;
    *handle = nullptr;
    JB2_Host* host = CreateHost(alloc, alloc_context, free, free_context, message, message_context);
    if (host == nullptr) {
        // Without a host there is no message object either, so a temporary one is made from the
        // caller's callback.
        return JB2_Message(message, message_context)
            .Fail(JB2_ERROR_OUT_OF_MEMORY, "Unable to create compression handle");
    }
    const std::int32_t result = JB2_Try_Alloc(*host, "Unable to allocate compression handle!", [&] {
        *handle = JB2_New<JB2_Compress_Handle>(host->memory, *host).release();
    });
    // The handle is the only thing made on the host, and on failure it doesn't exist, so just the
    // host has to go. `*handle` is still null then.
    if (result != JB2_SUCCESS) DestroyHost(host);
    return result;
}

std::int32_t JB2_Compress_Set_Property(JB2_Compress_Handle* handle, std::uint32_t key, std::uint32_t value) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    return Guard([&] { return handle->properties->Set_Property(key, value); });
}

std::int32_t JB2_Compress_Line(JB2_Compress_Handle* handle, const std::uint8_t* line) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    if (line == nullptr) {
        return handle->host->message.Fail(JB2_ERROR_NULL_ARGUMENT,
                                          "Empty line buffer passed to JB2_Compress_Line!");
    }
    return Guard([&] { return handle->properties->Add_Line(line); });
}

// Ends in two independent halves: first the optional document is made, then the compression is
// freed whether or not that worked. An unfinished page therefore gives JB2_ERROR_UNFINISHED and no
// document, but the handle is gone all the same.
std::int32_t JB2_Compress_End(JB2_Compress_Handle** handle, JB2_Document_Handle** document) {
    if (handle == nullptr || !IsValid(*handle)) return JB2_ERROR_INVALID_HANDLE;
    // Taken now because FreeHandle destroys the handle and sets the caller's pointer to null,
    // while the host is still needed.
    JB2_Host& host = *(*handle)->host;
    std::int32_t result = JB2_SUCCESS;
    if (document != nullptr) {
        *document = nullptr;
        result = (*handle)->properties->Is_Complete()
                     ? Guard([&] { return StartDocumentFromCompression(document, **handle); })
                     : host.message.Fail(JB2_ERROR_UNFINISHED,
                                         "Unable to create document handle : Compression has "
                                         "not yet finished!");
    }
    std::int32_t freed = JB2_SUCCESS;
    // Freed ahead of the handle so that an objection of the free callback gets a message of its
    // own. The file has already been moved out if a document was made.
    FreePart(host, (*handle)->properties, "Error deallocating compression properties object!", freed);
    FreeHandle(*handle);
    // The document goes on with the memory and the messages of the compression.
    if (document == nullptr || *document == nullptr) {
        const std::int32_t last = DestroyHost(&host);
        if (freed == JB2_SUCCESS) freed = last;
    }
    // A failure to make the document outranks one from freeing. A code from freeing can also be
    // returned together with a document that was made, which then still has to be ended.
    return result != JB2_SUCCESS ? result : freed;
}

// Builds the document in stages: host, handle, source, file, properties. Each stage needs the one
// before it and runs in its own JB2_Try_Alloc, so that the message names what couldn't be
// allocated.
std::int32_t JB2_Document_Start(JB2_Document_Handle** handle, JB2_Alloc_Callback alloc, void* alloc_context,
                                JB2_Free_Callback free, void* free_context, JB2_Read_Callback read,
                                void* read_context, JB2_Message_Callback message, void* message_context) {
    if (handle == nullptr) return JB2_ERROR_INVALID_HANDLE;
    if (alloc == nullptr) return JB2_ERROR_NO_ALLOC_CALLBACK;
    if (free == nullptr) return JB2_ERROR_NO_FREE_CALLBACK;
    if (read == nullptr) return JB2_ERROR_NO_READ_CALLBACK;
    *handle = nullptr;
    JB2_Host* host = CreateHost(alloc, alloc_context, free, free_context, message, message_context);
    if (host == nullptr) return JB2_ERROR_OUT_OF_MEMORY;

    // The handle under construction stays in a local variable, so the caller sees null until every
    // stage has succeeded.
    JB2_Document_Handle* made = nullptr;
    std::int32_t result = JB2_Try_Alloc(*host, "Unable to allocate document handle!", [&] {
        made = JB2_New<JB2_Document_Handle>(host->memory, *host).release();
    });
    if (result != JB2_SUCCESS) {
        // There is no handle yet that JB2_Document_End could take, so the host is freed directly.
        DestroyHost(host);
        return result;
    }
    result = JB2_Try_Alloc(*host, "Unable to allocate read data object!",
                           [&] { made->source = JB2_New<JB2_Read_Data>(host->memory, read, read_context); });
    if (result == JB2_SUCCESS) {
        // Kept apart from `result`, which tells only how the allocation step went; a file that was
        // allocated but couldn't be opened shows up here.
        std::int32_t opened = JB2_SUCCESS;
        result = JB2_Try_Alloc(*host, "Unable to allocate file object!", [&] {
            made->file = JB2_New<JB2_File>(host->memory, *host);
            opened = made->file->Open(*made->source);
        });
        if (result == JB2_SUCCESS) result = opened;
    }
    if (result == JB2_SUCCESS) {
        result = JB2_Try_Alloc(*host, "Unable to allocate decompression properties object!", [&] {
            made->properties = JB2_New<JB2_Decompress_Properties>(host->memory, *made->file);
        });
    }
    if (result != JB2_SUCCESS) {
        // From here on the handle is valid, if partly empty, so the normal end cleans up, host
        // included. Its own result is dropped in favour of the failure that led here.
        JB2_Document_End(&made);
        return result;
    }
    *handle = made;
    return JB2_SUCCESS;
}

std::int32_t JB2_Document_Set_Page(JB2_Document_Handle* handle, std::uint32_t page_index) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    return Guard([&] { return handle->properties->Set_Page(page_index); });
}

std::int32_t JB2_Document_Get_Property(JB2_Document_Handle* handle, std::uint32_t key, std::uint32_t* value) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    if (value == nullptr) {
        return handle->host->message.Fail(JB2_ERROR_NULL_ARGUMENT,
                                          "Null pointer passed to JB2_Document_Get_Property!");
    }
    return Guard([&] { return handle->properties->Get_Property(key, *value); });
}

std::int32_t JB2_Document_Decompress_Page(JB2_Document_Handle* handle, JB2_Scale scale, JB2_Region region,
                                          JB2_Line_Callback line, void* output_context) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    if (line == nullptr) {
        return handle->host->message.Fail(JB2_ERROR_NULL_ARGUMENT,
                                          "Invalid output callback passed to JB2_Document_Decompress_Page!");
    }
    return Guard([&] { return handle->properties->Decode_Page(scale, region, line, output_context); });
}

std::int32_t JB2_Document_Insert_Page(JB2_Document_Handle* handle, std::uint32_t page_index,
                                      JB2_Document_Handle* source, std::uint32_t source_page_index) {
    if (!IsValid(handle) || !IsValid(source)) return JB2_ERROR_INVALID_HANDLE;
    const std::int32_t result = Guard([&] {
        // The file changes first. The properties are told of the new page only if that succeeded,
        // so they don't count a page that isn't there.
        const std::int32_t inserted = handle->file->Insert_Page(page_index, *source->file, source_page_index);
        return inserted == JB2_SUCCESS ? handle->properties->Page_Inserted(page_index) : inserted;
    });
    if (result == JB2_SUCCESS) return result;
    // Reported through the host of the receiving document, even when the cause lies in the source.
    return handle->host->message.Fail(result, "Failure inserting page into document!");
}

std::int32_t JB2_Document_Export_Document(JB2_Document_Handle* handle, JB2_Write_Callback write,
                                          void* write_context, std::uint32_t format) {
    if (!IsValid(handle)) return JB2_ERROR_INVALID_HANDLE;
    if (write == nullptr) {
        return handle->host->message.Fail(JB2_ERROR_NULL_ARGUMENT,
                                          "Invalid write callback passed to JB2_Document_Export_Document!");
    }
    return Guard(
        [&] { return JB2_File_Export(*handle->file, JB2_Write_Data(write, write_context), format); });
}

std::int32_t JB2_Document_End(JB2_Document_Handle** handle) {
    if (handle == nullptr) return JB2_ERROR_INTERNAL;
    if (!IsValid(*handle)) return JB2_ERROR_INVALID_HANDLE;
    JB2_Host& host = *(*handle)->host;
    std::int32_t result = JB2_SUCCESS;
    // Takes the document apart in the reverse of the order in which JB2_Document_Start built it,
    // as each part refers to the next. A failure doesn't stop the sequence: all parts, the handle
    // and the host are still freed, and the first code is returned.
    FreePart(host, (*handle)->properties, "Error deallocating decompression properties object!", result);
    FreePart(host, (*handle)->file, "Error deallocating file object!", result);
    FreePart(host, (*handle)->source, "Error deallocating read data object!", result);
    FreeHandle(*handle);
    const std::int32_t last = DestroyHost(&host);
    return result != JB2_SUCCESS ? result : last;
}
