// What outside libraries lose by themselves, for the leak sanitizer.

extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:libx265\n"                // a kilobyte for every picture
           "leak:libsane\n"                // the simulated scanner's buffer, when a page is called off
           "leak:libusb_get_device_list\n" // the list, when it is empty
           "leak:libdbus-1\n"              // on a real screen Qt looks for the desktop's message bus
           "leak:QPdfDocumentPrivate::initiateAsyncLoadWithTotalSizeKnown"; // when the file is no document
}

// A driver that has been unloaded has no name to be known by.
extern "C" [[gnu::visibility("default")]] int dlclose(void*) {
    return 0;
}
