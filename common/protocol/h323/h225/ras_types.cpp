#include "common/protocol/h323/h225/ras_types.h"

namespace tarv_os::h225 {

const RasMessageType RasMessage{asn1_root, "RasMessage"};

} // namespace tarv_os::h225
