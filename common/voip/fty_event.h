// The operations of the supplementary services, one header per family. They are sent in the
// facility lists of signalling events: each packet with sort key 4 holds one of them. Their event
// numbers start at 0xf00 and continue through all families.
#pragma once

#include "common/voip/fty/fty_busy.h"
#include "common/voip/fty/fty_diversion.h"
#include "common/voip/fty/fty_hold.h"
#include "common/voip/fty/fty_isdn.h"
#include "common/voip/fty/fty_presence.h"
#include "common/voip/fty/fty_transfer.h"
#include "common/voip/fty/fty_vendor.h"
