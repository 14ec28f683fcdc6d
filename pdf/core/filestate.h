// What one CFile holds while it is open. Only for the sources of that class.
#pragma once

#include "pdf/core/error.h"
#include "pdf/core/file.h"
#include "pdf/core/filegenerator.h"
#include "pdf/core/fileparser.h"
#include "pdf/core/objectmap.h"
#include "pdf/core/objectstream.h"
#include "pdf/core/recentvalues.h"
#include "pdf/core/recovery.h"
#include "pdf/core/streamobject.h"

namespace PDF {

struct CFile::State {
    explicit State(CFile& file) : table(file), recovered(file) {}

    enum class XRefKind { Unknown, Table, Stream, Hybrid };
    struct Source {
        CFile* file = nullptr;
        CObjectMap map;
    };

    BSE::CByteStreamPtr stream;   // what the parser reads
    BSE::CByteStreamPtr writable; // the same data, for a file that is written
    BSE::CByteStreamPtr target;   // receives the finished file when it is built in memory
    std::shared_ptr<CStreamSource> source = std::make_shared<CStreamSource>();

    CRecentValues recentValues; // objects take themselves off when the tables go
    CXRefTable table;
    CXRefTable recovered; // what a scan of the whole file found
    CObjectStreamCache objectStreams;
    std::vector<CRecoveryScan::Place> foundObjectStreams; // not yet looked into
    std::vector<CRecoveryScan::Range> foundTrailers;
    int loadDepth = 0;

    CObjectPtr root;
    CObjectPtr encrypt;
    CObjectPtr info;
    std::array<CString, 2> id;

    std::unique_ptr<CFileParser> parser;
    std::unique_ptr<CFileGenerator> generator;

    XRefKind kind = XRefKind::Unknown;
    std::int64_t inputLength = 0;
    std::int64_t headerOffset = 0;
    std::int64_t lastSection = 0; // Prev of the next one; 0 when there is none to rely on
    std::vector<std::int64_t> sectionPositions;
    std::int64_t lastUpdate = 0;  // objects from here on belong to the newest revision; 0 for the only one
    std::int64_t originalEnd = 0; // objects from here on were written by us
    CVersion::Number fileVersion{1, 4};
    CVersion version;
    bool hasBinaryComment = true;
    bool isHeaderWritten = false;
    bool isAtLineStart = true;
    bool isModified = false;
    bool isTableComplete = false;
    bool isScanned = false;
    bool isRebuilt = false;
    bool hasWrongNumbers = false; // rows were entered under other objects' numbers
    bool linearize = false;

    std::u16string name;
    std::vector<Source> sources;
    std::vector<CFile*> targets;
};

} // namespace PDF
