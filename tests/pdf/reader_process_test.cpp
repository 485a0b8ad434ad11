// Documents are read in a process of their own. What a page does there must not reach the program, and what
// the program knows must not reach the page.
#include <algorithm>
#include <csignal>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <QElapsedTimer>
#include <QTemporaryFile>
#include <QVersionNumber>

#include "io/pixolanio.h"
#include "pdf/judges.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/engines/svg_engine.h"
#include "support/endless_document.h"
#include "support/read_file.h"
#include "support/test_data.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"

using namespace pixolan;
using namespace pixolan::judges;

namespace {

// Returns the child processes that read documents, including those that wait for one.
QStringList Readers(const char* kind = "pixolan-reader") {
    QStringList readers;
    // The system lists a child under the thread that started it, so the lists of all threads are
    // put together. A child that has ended but hasn't been collected has an empty command line and
    // isn't counted.
    for (const QString& thread : QDir("/proc/self/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        for (const QByteArray& child : ReadFile("/proc/self/task/" + thread + "/children").split(' '))
            if (!child.isEmpty() && ReadFile("/proc/" + child + "/cmdline").contains(kind))
                readers += child;
    return readers;
}

// The wait makes sure that each process has really ended before the test goes on. WNOWAIT leaves
// its exit status in place, so the code that started it can still collect it and learn of its end.
void EndReaders() {
    for (const QString& reader : Readers()) {
        siginfo_t end;
        kill(pid_t(reader.toInt()), SIGKILL);
        waitid(P_PID, id_t(reader.toInt()), &end, WEXITED | WNOWAIT);
    }
}

// A page of 20 by 20 pixels is enough to tell its colour and costs little time. If the page can't
// be read, the exception goes on to the caller.
QRgb MiddleOf(const TPdfDocument& document, int page) {
    return document.RenderPart(page, {{20, 20}}, {0, 0, 20, 20}).pixel(10, 10);
}

TEST(PdfReaderProcess, APageThatNeverEndsCostsItselfOnly) {
    for (const char* name : {"pdf/bad/form_in_itself.pdf", "pdf/bad/forms_doubling.pdf"}) {
        TPdfDocument document;
        document.LoadFromFile(TestData(name));
        bool isEndless = false;
        try {
            MiddleOf(document, 0);
        } catch (const EPdfError&) {
            isEndless = true; // newer versions of the library find the end
        }
        // The second page of the same document must still come out red after the first one was
        // given up.
        EXPECT_EQ(MiddleOf(document, 1), qRgb(255, 0, 0)) << name;
        if (!isEndless)
            continue;
        int waits = 0;
        // The callback agrees to every wait and counts them. A page that was given up before has
        // to be refused without a single one, or each further question about it would cost the
        // whole time again.
        document.SetGoesOn([&] { return ++waits > 0; });
        EXPECT_THROW(document.PageText(0), EPdfError) << name;
        EXPECT_EQ(waits, 0) << name << " is tried again";
    }
    // Here the pages contain themselves, so there is no good page to go on with and the loading
    // itself has to fail.
    TPdfDocument endless;
    EXPECT_THROW(endless.LoadFromFile(TestData("pdf/bad/pages_in_themselves.pdf")), EPdfError);
}

#ifndef __SANITIZE_ADDRESS__ // the sanitizer ignores memory limits
// The picture has 143 megapixels, in a file of 8 KB.
TEST(PdfReaderProcess, APictureThatHasNoRoomIsNotLeftOut) {
    TPdfDocument document;
    document.LoadFromFile(TestData("pdf/bad/large_picture.pdf"));
    if (QVersionNumber::fromString(Engine<IPdfDisplayEngine>().Version()) >= QVersionNumber(6, 5))
        GTEST_SKIP() << "this version of the library leaves it out by itself, and doesn't say so";
    // A page without its picture would pass for a complete one, so the failure has to be told.
    EXPECT_THROW(MiddleOf(document, 0), EPdfError);
}
#endif

TEST(PdfReaderProcess, WhoDoesntWaitGetsThePageLater) {
    TPdfDocument document;
    document.LoadFromFile(TestData("pdf/bad/masks_doubling.pdf"));
    // With little patience the call returns while the process still works on page 0. Page 1 is
    // simple, but the process isn't free for it, so it is refused as busy as well.
    document.SetPatience(50);
    EXPECT_THROW(MiddleOf(document, 0), EPdfBusy);
    EXPECT_THROW(MiddleOf(document, 1), EPdfBusy);
    // Each try may throw until the process has done with page 0 or given it up, and that counts as
    // not yet.
    EXPECT_TRUE(WaitUntil([&] {
        try {
            return MiddleOf(document, 1) == qRgb(255, 0, 0);
        } catch (const EPdfError&) {
            return false;
        }
    }));

    // Loading the document again forgets what was given up, so page 0 is really tried once more.
    // The callback agrees twice and refuses at the third question. A count above 3 would mean that
    // it was asked again after its refusal.
    document.LoadFromFile(TestData("pdf/bad/masks_doubling.pdf"));
    document.SetPatience({});
    int waits = 0;
    document.SetGoesOn([&] { return ++waits < 3; });
    EXPECT_THROW(MiddleOf(document, 0), EPdfError);
    EXPECT_EQ(waits, 3) << "whoever calls it off is heard at once";
}

TEST(PdfReaderProcess, AViewIsClosedWhileItsPageIsRead) {
    const QTemporaryDir folder;
    auto view = std::make_unique<TPixolanView>();
    view->resize(300, 300);
    view->PdfViewer().SetEnabled(true);
    ASSERT_TRUE(view->IO().LoadFromFile(PutEndlessDocument(folder.filePath("endless.pdf")), true));
    view->show();
    // The view has to start on its page before it is destroyed, or nothing would be held up.
    QCoreApplication::processEvents();
    const QStringList before = Readers();
    QElapsedTimer time;
    time.start();
    view.reset();
    EXPECT_LT(time.elapsed(), cHeldUp);
    // Some of the processes may only be waiting for a document, and the list doesn't tell which
    // one is busy. It is enough that one of those from before is gone.
    EXPECT_TRUE(WaitUntil([&] {
        return std::ranges::any_of(before, [](const QString& reader) { return !Readers().contains(reader); });
    }));
}

TEST(PdfReaderProcess, ProcessesGoOnToOtherDocumentsAndFewWaitForThem) {
    std::vector<TPdfDocument> documents(6);
    for (int round = 0; round < 3; ++round)
        for (TPdfDocument& document : documents) {
            // Each document changes between the two files from round to round: the first one is
            // bad, then the sample, then bad again. A process that kept anything of its last
            // document would find "Bravo" where it isn't, or miss it.
            const bool isSample = (&document - documents.data() + round) % 2;
            document.LoadFromFile(isSample ? Sample() : TestData("pdf/bad/form_in_itself.pdf"));
            EXPECT_EQ(document.PageText(1).Text.contains("Bravo"), isSample);
        }
    // All six documents are still loaded, and each holds a process of its own.
    EXPECT_GE(Readers().size(), 6);
    documents.clear();
    EXPECT_TRUE(WaitUntil([] { return Readers().size() <= 2; }));
}

// To read 60,000 pages for showing them takes seconds, which deleting one of them must not cost.
TEST(PdfReaderProcess, IsOnlyNeededToShowPages) {
    std::vector<TPdfDocument> documents(6);
    TPdfDocument shown;
    shown.LoadFromFile(Sample());
    shown.PrepareToShow();
    for (TPdfDocument& document : documents) {
        document.LoadFromFile(Sample());
        EXPECT_EQ(document.PageCount(), shown.PageCount());
        for (int page = 0; page < shown.PageCount(); ++page)
            EXPECT_EQ(document.PageSize(page), shown.PageSize(page)) << page;
        EXPECT_EQ(document.CopyOfStructure()->PageCount(), shown.PageCount());
    }
    // The six documents are still alive at this point. If loading them or asking for page sizes
    // had needed processes, there would be at least seven.
    EXPECT_TRUE(WaitUntil([] { return Readers().size() <= 3; })); // two wait for further documents
}

TEST(PdfReaderProcess, WhoeverEndsThoseThatWaitHarmsNoDocument) {
    for (int round = 0; round < 3; ++round) {
        TPdfDocument document;
        document.LoadFromFile(Sample());
        EXPECT_NO_THROW(document.PrepareToShow()) << round;
        QThread::msleep(50); // the process reports that it is ready for another document
        // This ends the process of the document as well as those in waiting. The next round must
        // notice that what was kept ready is dead and start another.
        EndReaders();
    }
}

// The library blurs on as many threads as there are processors.
TEST(PdfReaderProcess, ABlurredDrawingLeavesItsProcessToTheNextOne) {
    TMemoryStream drawing(R"*(<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400"><filter id="f">
        <feGaussianBlur stdDeviation="9"/></filter><circle cx="200" cy="200" r="99" filter="url(#f)"/></svg>)*");
    QStringList first;
    for (int i = 0; i < 5; ++i) {
        // Each load reads the stream to its end, so it has to be set back.
        drawing.Seek(0, soBeginning);
        ASSERT_TRUE(TPixolanIO().LoadFromStream(drawing, ioSVG));
        if (i == 0)
            first = Readers("svg_reader");
        // The same process number after every drawing shows that the process lived on. One that
        // died would have been replaced under another number.
        EXPECT_EQ(Readers("svg_reader"), first);
    }
    EXPECT_EQ(first.size(), 1);
}

#ifndef __SANITIZE_ADDRESS__ // the sanitizer has to open files
TEST(PdfReaderProcess, ADrawingCanBeAskedAgainWhenNoOtherProcessCouldStart) {
    EndReaders();
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // With a limit of 3 only the descriptors 0, 1 and 2 are allowed, so no pipe to a new process
    // can be opened. The upper limit stays as it was, because the usual value couldn't be restored
    // otherwise.
    const rlimit noMoreFiles{3, usual.rlim_max};
    bool ends = false;
    const auto drawing = Engine<ISvgEngine>().Open(
        R"*(<svg xmlns="http://www.w3.org/2000/svg" width="4000" height="3000"><radialGradient id="g">
        <stop stop-opacity=".5"/><stop offset="1"/></radialGradient>
        <rect width="4000" height="3000" fill="url(#g)"/></svg>)*",
        [&] {
            // The flag is cleared as it is read, so the processes are ended once, in the middle of
            // the drawing, and later calls just agree to go on.
            if (std::exchange(ends, false)) {
                EndReaders();
                setrlimit(RLIMIT_NOFILE, &noMoreFiles);
            }
            return true;
        });
    ASSERT_TRUE(
        WaitUntil([] { return Readers("svg_reader").size() >= 2; })); // one waits for the next drawing
    ends = true;
    const QRect page(0, 0, 4000, 3000);
    EXPECT_THROW(drawing->Draw(page.size(), page), EPlatformError);
    EXPECT_THROW(drawing->PaintedArea(), EPlatformError);
    setrlimit(RLIMIT_NOFILE, &usual);
    // The same object has to recover by itself as soon as files can be opened again, without the
    // drawing being handed over once more.
    EXPECT_EQ(drawing->Draw(page.size(), page).size(), page.size());
    // The process has given the memory back in which it sent the picture.
    for (const QString& reader : Readers("svg_reader")) {
        // The system counts blocks of 512 bytes. At four bytes a pixel the picture takes
        // 48,000,000 bytes, so a process that still held it would be above the limit.
        struct stat shared {};
        ASSERT_EQ(stat(("/proc/" + reader + "/fd/1").toUtf8(), &shared), 0);
        EXPECT_LT(shared.st_blocks * 512, 40'000'000);
    }
}
#endif

TEST(PdfReaderProcess, KnowsTheDocumentAndNothingElse) {
    qputenv("PIXOLAN_TEST_TOKEN", "a secret");
    QTemporaryFile open;
    ASSERT_TRUE(open.open());
    // Without the close-on-exec flag every started program inherits this file, unless the
    // descriptor is closed on purpose.
    fcntl(open.handle(), F_SETFD, 0); // another library may have opened it like this
    TPdfDocument document;
    document.LoadFromFile(Sample().replace("sample", "protected"), "sesame");
    // The waiting processes were started before the secret was set. New ones replace those that end.
    EndReaders();
    EXPECT_EQ(document.RenderPart(0, {{20, 20}}, {0, 0, 20, 20}).size(), QSize(20, 20));

    const QStringList readers = Readers();
    // With no process in the list the loop would check nothing and the test would pass for no
    // reason.
    ASSERT_FALSE(readers.isEmpty());
    for (const QString& reader : readers) {
        const QString process = "/proc/" + reader;
        EXPECT_FALSE(ReadFile(process + "/environ").contains("secret"));
        EXPECT_FALSE(ReadFile(process + "/cmdline").contains("sesame"));
        // The entries are links to what is open. Links to pipes and sockets lead to no file, and
        // QDir::System lists them too.
        for (const QFileInfo& file : QDir(process + "/fd").entryInfoList(QDir::Files | QDir::System))
            EXPECT_NE(file.symLinkTarget(), open.fileName());
    }
}

}
