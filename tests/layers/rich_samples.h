// Provides formatted text for the tests of the document and of its editor.
#pragma once

#include <QString>

// A red picture of 1 x 1 pixels.
inline const QString RedDot =
    "89504e470d0a1a0a0000000d4948445200000001000000010802000000907753de0000000c49444154789c"
    "63f8cfc0000003010100c9fe92ef0000000049454e44ae426082";

// A text with indents, both kinds of lists, a table, tabs with leaders, the underlines that Qt lacks, a
// picture and a link.
inline const QString EverySort =
    R"({\rtf1\ansi{\fonttbl{\f0 Arial;}{\f1 Times New Roman;}}{\colortbl;\red200\green0\blue0;\red255\green255\blue0;})"
    R"(\pard\li600\fi-300\ri200\fs22 A paragraph {\b that is} long enough to be {\cf1\f1\fs30 broken} into several )"
    R"({\highlight2 lines} at this width.\par)"
    R"(\pard\qc{\uldb double} {\ulw by words} {\ulwave wave} x{\super 2}\par)"
    R"(\pard{\*\pn\pnlvlbody\pnstart9\pndec{\pntxta .}}\li300\fi-300 nine\par ten\par)"
    R"(\pard{\*\pn\pnlvlblt{\pntxtb\'b7}}\li600\fi-300 dot\par)"
    R"(\pard\tqr\tldot\tx3000 Chapter\tab 12\par)"
    R"(\trowd\trgaph60\clbrdrl\brdrs\brdrw15\clcbpat2\cellx1200\clvertalb\cellx2700\pard\intbl left\par more\cell right\cell\row)"
    R"(\trowd\trgaph60\cellx2700\pard\intbl both\cell\row)"
    R"(\pard{\pict\pngblip\picwgoal300\pichgoal150 )" +
    RedDot + R"(} {\field{\*\fldinst HYPERLINK "https://example.org/"}{\fldrslt link}}\par})";
