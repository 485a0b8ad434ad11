// A maker note made fit for another place, with all its parts where they are in it.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

constexpr int MostMakerNoteEntries = 256;
constexpr int NoteEntrySize = 12;

// Positions count from the note's first byte.
struct TMakerNoteLayout {
    int64_t Directory = 0;
    int64_t Origin = 0; // where the offset 0 would lie
    bool LittleEndian = true;
};

// That of the layout, unless more values lie in the note with another one. Some programs copy a note to
// another place with the offsets that it had, and some makers count from the note without a sign of it.
// Readers find out the same way, as long as nobody changes the offsets.
int64_t LikelyOrigin(const QByteArray& note, const TMakerNoteLayout& layout);

// The note with `shift` added to its offsets. Entries whose values lie outside it get the count 0. What only
// begins like a directory stays as it is.
//
// It keeps its byte order whatever file it goes to: what stands between its numbers nobody could turn round.
QByteArray MoveMakerNote(const QByteArray& note, const TMakerNoteLayout& layout, int64_t shift);

}
