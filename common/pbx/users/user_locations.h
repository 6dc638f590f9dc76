// The other PBXs that keep a copy of a user ("rep"), and the locations of the user's phones
// ("phys"). An entry without a registration is removed from the user's record after a while.
#pragma once

#include "common/os/timer.h"
#include "common/pbx/pbx_receiver.h"
#include "common/pbx/record/user_record.h"

#include <list>

namespace tarv_os {

class pbx_user;

class user_locations {
public:
    explicit user_locations(pbx_user& user) : user_(user) {}

    void update(); // applies the user's present record
    void end() { entries_.clear(); }

private:
    using list = std::vector<std::string> user_record::*;

    class entry final : pbx_receiver {
    public:
        entry(pbx_user& user, list of, std::string name);
        bool is(list of, const std::string& name) const { return of == list_ && name == name_; }

    private:
        void on_timeout() override;
        bool has_registration() const;

        pbx_user& user_;
        const list list_;
        const std::string name_;
        p_timer timer_;
    };

    void merge_user_list(list of, std::list<entry>& old);

    pbx_user& user_;
    std::list<entry> entries_;
};

} // namespace tarv_os
