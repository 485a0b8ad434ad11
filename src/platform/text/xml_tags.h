// What an XML text costs its reader before that gives anything back.
#pragma once

#include <cstdint>

#include <QStringView>

namespace pixolan {

// The parser compares each attribute of a tag with all others of that tag. This is how often: a single tag
// with a hundred thousand of them would take it half a minute.
int64_t ComparedXmlAttributes(QStringView text);

}
