// Leaks of external libraries that the leak sanitizer must ignore

extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:libx265\n"                // a kilobyte for every picture
           "leak:libsane\n"                // the simulated scanner's buffer, when a page is cancelled
           "leak:libusb_get_device_list\n" // the list, when it is empty
           "leak:libdbus-1\n"              // on a real screen Qt looks for the desktop's message bus
           "leak:QPdfDocumentPrivate::initiateAsyncLoadWithTotalSizeKnown"; // when the file isn't a document
}

// Keeps drivers loaded, since the leaks of an unloaded driver can't be recognised by its name.
extern "C" [[gnu::visibility("default")]] int dlclose(void*) {
    return 0;
}
