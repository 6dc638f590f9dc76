// The handsets of a DECT system: who owns each, and all ways to find them.
#pragma once

#include "common/dect/users/user_table.h"
#include "common/os/part_timer.h"

namespace tarv_os {

struct users_context;

// Owns the anonymous handsets; a user owns his. All with an IPEI stand in the index. Every change
// is reported to the monitors and to the radios.
class handset_table {
public:
    explicit handset_table(users_context& database) : database_(database) {}

    // Null for none.
    dectendpoint* find(std::string_view ipei) const;
    dectendpoint* find_cki(std::string_view cki) const;
    dectendpoint* next(std::string_view ipei) const; // the first behind it

    // Those without user, the newest first.
    std::vector<dectendpoint*> anonymous() const;

    // A new handset without user, for the pages; false when it is known, or can't be stored.
    bool add_anonymous(std::string_view ipei);
    void remove_anonymous(dectendpoint& handset);
    void remove_all_anonymous();

    bool unassign(std::string_view ipei); // makes it anonymous; false when it can't be
    void remove(std::string_view ipei);   // wherever it belongs

    void report_added(dectendpoint& handset);
    void report_changed(dectendpoint& handset, uint16_t changes);

private:
    users_context& database_;
};

} // namespace tarv_os
