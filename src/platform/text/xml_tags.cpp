/*
 * Estimates the work of an XML parser in one pass, by counting the quoted values in each tag
 * without checking the syntax.
 */
#include "platform/text/xml_tags.h"

#include <algorithm>
#include <utility>

namespace pixolan {

int64_t ComparedXmlAttributes(QStringView text) {
    // Whatever looks like tags and attributes in these sections is text.
    constexpr std::pair<QStringView, QStringView> others[] = {
        {u"<!--", u"-->"}, {u"<![CDATA[", u"]]>"}, {u"<?", u"?>"}};
    int64_t pairs = 0;
    for (qsizetype at = 0; (at = text.indexOf(u'<', at)) >= 0;) {
        const QStringView rest = text.sliced(at);
        const auto* const other =
            std::ranges::find_if(others, [&](const auto& each) { return rest.startsWith(each.first); });
        if (other != std::end(others)) {
            // Searches behind the opening, so that its own characters can't close it.
            at = text.indexOf(other->second, at + other->first.size());
            if (at < 0)
                break;
            continue;
        }
        int64_t attributes = 0;
        for (++at; at < text.size() && text[at] != u'>'; ++at)
            if (text[at] == u'"' || text[at] == u'\'') {
                // Each attribute adds the number before it: four give 0 + 1 + 2 + 3 = 6.
                pairs += attributes++;
                // Skips the value, in which a ">" doesn't end the tag.
                at = text.indexOf(text[at], at + 1);
                if (at < 0)
                    return pairs;
            }
    }
    return pairs;
}

}
