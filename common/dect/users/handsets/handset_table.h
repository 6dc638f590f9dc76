// The handsets of a DECT system, with their owners and all indexes for finding them.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/directory_link.h"
#include "common/os/counted_as.h"

namespace tarv_os {

struct users_context;

// Owns the handsets without user; other handsets belong to their users. Indexes all that have an
// IPEI, and reports their changes to the monitors and the radios. No handset outlives the report of
// its removal.
class handset_table final : public dect_handsets {
public:
    explicit handset_table(users_context& database) : database_(database) {}

    // ---- Lookups return null if there is none
    dectendpoint* find(std::string_view ipei) const override;
    dectendpoint* find_cki(std::string_view cki) const override;
    dectendpoint* find_number(const party_number& number) const override;
    dectendpoint* next(std::string_view ipei) const override;
    // The handset with the next lower IPEI; for an empty IPEI, the last handset.
    dectendpoint* before(std::string_view ipei) const;
    std::vector<dectendpoint*> anonymous() const; // handsets without user, newest first

    // Create handsets that aren't in the table yet.
    std::unique_ptr<dectendpoint> make(const dectendpoint::source& from);
    std::unique_ptr<dectendpoint> make_anonymous(std::string_view ipei);

    void report_changed(dectendpoint& handset, uint16_t changes);

    // ---- Changes from the directory
    void replace(dectuser& user, std::unique_ptr<dectendpoint> read, uint16_t changes);
    void remove_user(dectuser& user);
    // Returns the names of users whose entries still name a handset that another user has just
    // lost.
    std::vector<std::string> take_claimants();

    // ---- Changes by users and administrators
    // False if the handset is known already or can't be stored.
    bool add_anonymous(std::string_view ipei);
    bool unassign_handset(std::string_view ipei) override;
    void delete_handset(std::string_view ipei) override;
    // Gives the user of the first handset the second one instead. The first is then without a user.
    void exchange(dectendpoint& of_user, dectendpoint& anonymous);

    // ---- Changes by subscriptions
    void load_anonymous(); // loads the anonymous handsets that the device has stored
    // `time` 0 stands for the present time.
    void add_subscribed(const users_subscription& agreed, context_t radio, uint64_t time);
    void update_anonymous(dectendpoint& handset, const users_subscription& agreed, uint64_t time);
    void remove_anonymous(dectendpoint& handset);
    void remove_all_anonymous();

    // ---- Changes by the master
    void store_handset_fc(std::string_view ipei, text state) override;
    void store_handset_ac(std::string_view ipei, std::string_view code) override;
    void store_handset_master_id(std::string_view ipei, text id) override;

private:
    struct known_handset {
        dectendpoint* handset = nullptr;
        std::unique_ptr<dectendpoint> anonymous; // owns the handset while it has no user
        uint64_t number = 0;                     // order of the anonymous handsets
    };

    known_handset& enter(dectendpoint& handset);
    void enter_cki(dectendpoint& handset);
    void forget_cki(const dectendpoint& handset);
    std::unique_ptr<dectendpoint> take(dectendpoint& handset); // takes the handset from its owner
    void assign(dectendpoint& handset, dectuser& user);
    void unassign(dectendpoint& handset, std::string_view code);
    directory_link::ended remember_release(const dectendpoint& handset);
    void release_handset(dectuser& user);
    void give(dectuser& user, std::unique_ptr<dectendpoint> read, uint16_t changes);
    void drop(dectendpoint& handset);
    dectendpoint& add(std::unique_ptr<dectendpoint> anonymous);

    void report_added(dectendpoint& handset);
    std::string anonymous_text() const;

    users_context& database_;
    std::map<std::string, known_handset, std::less<>> handsets_; // by IPEI
    std::map<std::string, dectendpoint*, std::less<>> by_cki_;
    std::map<uint64_t, dectendpoint*, std::greater<>> anonymous_;
    uint64_t last_number_ = 0;
    using released = std::pair<std::string, guid>; // IPEI and former user
    std::set<released, std::less<>, counted_as<"dectusers_update", released>>
        released_; // the user's entry may still name the handset
    // Handsets that went to another user although their former user's entry still names them: IPEIs
    // by former user.
    std::map<guid, std::string> claimed_;
};

} // namespace tarv_os
