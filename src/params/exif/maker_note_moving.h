// Adapts a maker note to another place in a file. Its parts keep their positions within the note.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

constexpr int MostMakerNoteEntries = 256;
constexpr int NoteEntrySize = 12;

// Positions count from the note's first byte.
struct TMakerNoteLayout {
    int64_t Directory = 0;
    int64_t Origin = 0; // where an offset of 0 points to
    bool LittleEndian = true;
};

// Returns the origin of the layout, unless more values lie inside the note with another origin. Some programs
// copy a note without adapting its offsets, and some makers count from the note without marking that. Other
// programs find the origin in the same way, as long as the offsets stay unchanged.
int64_t LikelyOrigin(const QByteArray& note, const TMakerNoteLayout& layout);

// Returns the note with `shift` added to its offsets. Entries whose values lie outside the note get the count
// 0. Data that only begins like a directory stays unchanged.
//
// The note keeps its byte order whatever file it goes to, as the data between its known numbers can't be
// converted.
QByteArray MoveMakerNote(const QByteArray& note, const TMakerNoteLayout& layout, int64_t shift);

}
