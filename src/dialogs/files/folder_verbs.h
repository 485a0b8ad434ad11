// The dialogs behind the verbs "print" and "properties".
#pragma once

namespace pixolan {

void OfferOwnVerbs();

}
