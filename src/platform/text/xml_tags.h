// The cost of parsing an XML text, known before it is parsed.
#pragma once

#include <cstdint>

#include <QStringView>

namespace pixolan {

// Returns how many comparisons of attributes the parser makes, as it compares each attribute of a tag with
// all others of that tag. A single tag with a hundred thousand attributes would take it half a minute.
int64_t ComparedXmlAttributes(QStringView text);

}
