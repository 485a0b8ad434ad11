#include "foundation/startup.h"

#include "acquisition/pxxWPD.h"
#include "acquisition/scanners/twain_log.h"

namespace pixolan {

void AddAcquisitionStartUp() {
    AddStartStep(
        TPXStartPlace::Others, [] { SetDeviceFileLoader(FetchDeviceFile); },
        [] {
            SetDeviceFileLoader(nullptr);
            SetTwainLogFile({});
        });
}

}
