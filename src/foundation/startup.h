// The start and stop of the library.
#pragma once

namespace pixolan {

// Starts all subsystems the first time and only counts afterwards. The application object must exist: a
// TApplication, or a QGuiApplication where the program has no windows. With a QCoreApplication, which has no
// fonts, all that draws text raises.
//
// When a step raises, the steps before it are stopped again and the exception goes on to the caller.
void LibraryStaticInitialize();

// Stops everything, in the opposite order, when it has been called as often as LibraryStaticInitialize. Saves
// that are still in line reach their files first.
void LibraryStaticFinalize();

// The order in which subsystems start.
enum class TPXStartPlace {
    Canvas,
    Foundation,
    InputOutput,
    Bitmap,
    Desktop,
    Processing,
    Viewer,
    Codecs,
    Others
};

// Adds the start and stop routine of a subsystem; either may be null.
//
// A folder that has something to start says so in its startup.cpp, in a function `void AddBitmapStartUp();`
// (for src/bitmap/). The build finds the file and has the function called.
void AddStartStep(TPXStartPlace place, void (*start)(), void (*stop)());

// Calls the Add...StartUp function of every folder that the program is linked with. The build writes its
// body.
void AddLinkedSubsystems();

// Runs the library for as long as the object lives: the main function has one, behind the application object.
class TPXLibrary {
public:
    TPXLibrary() {
        AddLinkedSubsystems();
        LibraryStaticInitialize();
    }
    ~TPXLibrary() { LibraryStaticFinalize(); }
    TPXLibrary(const TPXLibrary&) = delete;
    TPXLibrary& operator=(const TPXLibrary&) = delete;
};

}
