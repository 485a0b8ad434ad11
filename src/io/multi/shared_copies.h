// Lists often have pages of the same file, and each page needs a copy of the file that nobody changes. All of
// them can share one copy.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "foundation/desktop/file_version.h"

namespace pixolan {

template <typename TCopy>
class TSharedCopies {
public:
    // Returns the copy of this version of the file that somebody still uses, or else what `make` returns.
    std::shared_ptr<TCopy> Of(const TFileStream& file, const std::function<std::shared_ptr<TCopy>()>& make) {
        const std::optional<TFileVersion> version = VersionOf(file);
        {
            const std::lock_guard locked(fLock);
            for (const auto& [known, copy] : fCopies)
                if (const auto found = known == version ? copy.lock() : nullptr)
                    return found;
        }
        const std::shared_ptr<TCopy> made = make(); // without the lock, as it may ask for a password
        const std::lock_guard locked(fLock);
        std::erase_if(fCopies, [](const auto& copy) { return copy.second.expired(); });
        if (version && made)
            fCopies.emplace_back(*version, made);
        return made;
    }

private:
    std::mutex fLock;
    std::vector<std::pair<TFileVersion, std::weak_ptr<TCopy>>> fCopies;
};

}
