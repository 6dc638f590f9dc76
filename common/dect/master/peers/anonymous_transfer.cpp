#include "common/dect/master/peers/anonymous_transfer.h"

namespace tarv_os {

users_handsets anonymous_transfer::next(dectusers_if& users) {
    users_batch batch(users_command::add_anon, 10);
    for (const dectendpoint* handset = users.handsets().next(cursor_); handset;
         handset = users.handsets().next(handset->ipei)) {
        if (!handset->is_anonymous())
            continue;
        if (!batch.add(handset->entry()))
            return batch.take();
        cursor_ = handset->ipei;
        if (batch.full())
            return batch.take();
    }
    complete_ = true;
    return batch.take();
}

} // namespace tarv_os
