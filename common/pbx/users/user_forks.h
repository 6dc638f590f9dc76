// A user's forks, and the mobility objects that they name.
#pragma once

#include "common/lib/text_index.h"
#include "common/pbx/named_table.h"
#include "common/pbx/record/user_record.h"

#include <list>

namespace tarv_os {

class pbx_mobility;
class pbx_mobility_api; // interface of a mobility object: routing/pbx_mobility_api.h
class pbx_user;

// Lives as long as the user's record has a fork with its hardware id or, without one, with its
// target. Don't keep pointers to it: keep its id, which is never reused.
class pbx_fork {
public:
    explicit pbx_fork(pbx_user& user);

    uint64_t id() const { return id_; }
    pbx_user& user() const { return user_; }
    const fork_record& record() const { return record_; }
    bool is_on() const; // the fork isn't switched off, and its condition holds
    // Null if the fork names no mobility object, or if no object has that name.
    pbx_mobility_api* mobility() const;

    void set_off(bool off); // also stores the user's record
    // The number that the next call from its mobile will reach.
    void set_callthru(party_number number) { callthru_ = std::move(number); }
    party_number take_callthru() { return std::exchange(callthru_, {}); }

    void update(const fork_record& record);

private:
    pbx_user& user_;
    const uint64_t id_;
    fork_record record_;
    party_number callthru_;
    named_ref<pbx_mobility> mobility_;
    text_index<pbx_fork>::entry by_number_;
    text_index<pbx_fork>::entry by_name_;
};

// The name of a mobility object, which may not exist yet, and the forks that use it.
class pbx_mobility {
public:
    explicit pbx_mobility(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    pbx_mobility_api* object() const { return object_; }
    // The object calls this with null before it ends.
    void define(pbx_mobility_api* object) { object_ = object; }

    // The fork of a calling mobile, the oldest if several match.
    pbx_fork* find_fork(const party_number& number, const ucs2_text& name) const;
    text_index<pbx_fork>& by_number() { return by_number_; }
    text_index<pbx_fork>& by_name() { return by_name_; }

private:
    const std::string name_;
    pbx_mobility_api* object_ = nullptr;
    text_index<pbx_fork> by_number_;
    text_index<pbx_fork> by_name_;
};

class user_forks {
public:
    explicit user_forks(pbx_user& user) : user_(user) {}

    std::list<pbx_fork>& all() { return forks_; } // forks in the order of the user's record
    pbx_fork* find(uint64_t id);
    // The fork with that hardware id, if it names a mobility object.
    pbx_fork* find_mobility(std::string_view hw);

    // Changes the given values of the fork that find_mobility() returns, and stores the record.
    void set_mobility(std::string_view hw, const std::optional<party_record>& target,
                      std::optional<bool> off);

    void update(const std::vector<fork_record>& records);

private:
    pbx_user& user_;
    std::list<pbx_fork> forks_;
};

} // namespace tarv_os
