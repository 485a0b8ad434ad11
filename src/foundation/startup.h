// The start and stop of the library.
#pragma once

namespace pixolan {

// Starts all subsystems at the first call and only counts later ones. The application object must exist: a
// TApplication, or a QGuiApplication in a program without windows. With a QCoreApplication, which has no
// fonts, everything that draws text raises.
//
// When a step raises, the steps before it are stopped again and the exception goes on to the caller.
void LibraryStaticInitialize();

// Stops everything, in the opposite order, when it has been called as often as LibraryStaticInitialize.
// Queued saves are written to their files first. They are also written when the program ends by `std::exit`.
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
// A folder with something to start has a startup.cpp with a function `void AddBitmapStartUp();` (for
// src/bitmap/). The build finds the file and generates the call of the function.
void AddStartStep(TPXStartPlace place, void (*start)(), void (*stop)());

// Calls the Add...StartUp function of every folder that the program is linked with. The build generates its
// body.
void AddLinkedSubsystems();

// Runs the library for as long as the object lives. The main function creates one after the application
// object.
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
