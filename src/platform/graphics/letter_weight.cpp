#include "platform/graphics/letter_weight.h"

#include <dlfcn.h>

namespace pixolan {

// Qt has no setting for it. If a later version doesn't export its instance of FreeType, the letters stay
// bold.
void KeepWeightOfLetters() {
    using TLibraryOfThread = void* (*)();
    using TSetProperty = int (*)(void* library, const char* module, const char* name, const void* value);
    static const auto library =
        reinterpret_cast<TLibraryOfThread>(dlsym(RTLD_DEFAULT, "_Z14qt_getFreetypev"));
    static const auto setProperty = reinterpret_cast<TSetProperty>(dlsym(RTLD_DEFAULT, "FT_Property_Set"));
    constexpr unsigned char yes = 1;
    if (library && setProperty)
        setProperty(library(), "cff", "no-stem-darkening", &yes);
}

}
