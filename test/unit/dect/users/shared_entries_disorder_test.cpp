#include "common/pbx/admin/object_change.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/rig/dect/dect_users_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

// Holds back a directory's answers to a module until the test releases them. The answers on each
// connection stay in order.
class late_answers final : event_watcher {
public:
    explicit late_answers(serial& to) : to_(to) { to_.watcher = this; }
    ~late_answers() { to_.watcher = nullptr; }

    void let_one_pass(size_t connection) {
        if (waiting_.empty())
            return;
        const auto chosen = std::next(waiting_.begin(), connection % waiting_.size());
        auto& [sender, answers] = *chosen;
        if (serial_is_alive(sender))
            sender->post(to_, std::move(answers.front()));
        answers.pop_front();
        if (answers.empty())
            waiting_.erase(chosen);
    }
    bool has_any() const { return !waiting_.empty(); }

private:
    void event_sent(serial& receiver, serial& sender, event& e) override {
        if (e.type()->query)
            receiver.serial_event(&sender, e);
        else if (e.is<ldap_event_search_result>() || e.is<ldap_event_tarv_add_replace_result>() ||
                 e.is<ldap_event_delete_result>())
            answers_of(sender).push_back(std::move(e));
        else
            sender.post(receiver, std::move(e));
    }
    void serial_destroyed(serial&) override {}
    std::deque<event>& answers_of(serial& sender) {
        auto known = std::ranges::find(waiting_, &sender, [](auto& each) { return each.first; });
        if (known == waiting_.end())
            known = waiting_.emplace(known, &sender, std::deque<event>());
        return known->second;
    }

    serial& to_;
    std::list<std::pair<serial*, std::deque<event>>> waiting_;
};

// The PBX and the DECT user database change the same entries at random, and are notified late.
class shared_entries_disorder : public chance {
public:
    explicit shared_entries_disorder(unsigned seed) : chance(seed) {
        for (size_t i = 0; i < std::size(names); i += 2)
            rig_.put_dect_user(names[i], std::to_string(10 + i),
                               lib_string("ipei=\"00001000000%u\" subs=\"01\"", i));
        run_for(1);
        to_pbx_.emplace(rig_.pbx().own_serial());
        to_dect_.emplace(users().self);
    }

    void step() {
        using self = shared_entries_disorder;
        using deed = void (self::*)();
        (this->*pick<deed>({&self::change_at_pbx, &self::change_at_pbx, &self::change_at_dect,
                            &self::change_at_dect, &self::rename, &self::rename, &self::remove,
                            &self::add, &self::store_state, &self::store_state, &self::subscribe,
                            &self::subscribe, &self::log_out}))();
        for (size_t answers = below(5); answers; --answers)
            (one_in(2) ? to_pbx_ : to_dect_)->let_one_pass(below(2));
        if (one_in(2))
            serial_queue_run();
    }

    void wind_up() {
        for (serial_queue_run(); to_pbx_->has_any() || to_dect_->has_any(); serial_queue_run()) {
            to_pbx_->let_one_pass(0);
            to_dect_->let_one_pass(0);
        }
        to_pbx_.reset();
        to_dect_.reset();
        run_for(10000);
        for (const char* name : names)
            compare(name);
    }

private:
    static constexpr const char* names[] = {"Anna", "Ben", "Carla", "Dan"};
    struct wanted_values {
        // The number and the value of the last change. The PBX changes `text`, and the DECT user
        // database changes `auth`.
        std::pair<unsigned, std::string> text;
        std::pair<unsigned, std::string> auth;
    };
    struct requester final : object_update_pending {
        std::function<void(bool)> then;
        void update_done(bool ok) override { then(ok); }
    };

    users_context& users() { return rig_.users().context(); }
    dectuser* any_dect_user() { return users().users.find_cn(one_of(names)); }
    pbx_user* any_pbx_user() { return rig_.pbx().users().find_user_by_cn(one_of(names)); }

    auto expect(const guid& id, auto value, const std::string& to) {
        return [this, id, value, to, number = ++changes_](bool ok) {
            if (auto& known = wanted_[id].*value; ok && number > known.first)
                known = {number, to};
        };
    }
    void modify(pbx_object_update update, std::function<void(bool)> then) {
        requesters_.emplace_back().then = std::move(then);
        object_modify(rig_.pbx(), &requesters_.back(), update);
    }

    void change_at_pbx() {
        const pbx_user* user = any_pbx_user();
        if (!user)
            return;
        const std::string value = lib_string("%u", changes_);
        const guid id = user->record().guid;
        pbx_object_update update{.object = id, .text = value};
        if (one_in(3))
            update.e164 = std::to_string(10 + below(8));
        if (one_in(3))
            update.groups = {{{.name = value}}};
        modify(update, expect(id, &wanted_values::text, value));
    }
    void change_at_dect() {
        const dectuser* user = any_dect_user();
        if (!user)
            return;
        const std::string value = lib_string("%u", changes_);
        submitted_user wanted{.auth = value};
        if (one_in(3))
            wanted.dn = value;
        if (one_in(3))
            wanted.critical = one_in(2) ? "on" : "";
        users().writer.save(wanted, user, user_writer::number_check::off,
                            expect(user->guid, &wanted_values::auth, value));
    }
    void rename() {
        if (one_in(2)) {
            if (const pbx_user* user = any_pbx_user())
                modify({.object = user->record().guid, .cn = one_of(names)}, [](bool) {});
        } else if (const dectuser* user = any_dect_user()) {
            users().writer.save({.cn = one_of(names), .guid = lib_string("%H", user->guid)}, user,
                                user_writer::number_check::off, [](bool) {});
        }
    }
    void remove() {
        if (!one_in(3))
            return;
        if (one_in(2)) {
            if (const pbx_user* user = any_pbx_user())
                object_delete(rig_.pbx(), nullptr, user->record().guid);
        } else if (const dectuser* user = any_dect_user()) {
            users().writer.remove(user->guid, {});
        }
    }
    void add() {
        if (one_in(2))
            modify({.cn = one_of(names), .others = {{"<gw name=\"DECT\"/>"}}}, [](bool) {});
        else
            users().writer.save({.cn = one_of(names), .handsets = {{"<gw name=\"DECT\"/>"}}},
                                nullptr, user_writer::number_check::off, [](bool) {});
    }
    std::string ipei() { return lib_string("00001000000%u", below(6)); }
    void store_state() {
        if (one_in(2))
            users().handsets.store_handset_fc(ipei(), lib_string("%u", ++changes_));
        else
            users().handsets.store_handset_ac(ipei(), lib_string("%u", ++changes_));
    }
    void subscribe() {
        const octets key("\1\2", 1 + below(2));
        rig_.users().radio_message(
            users_subscription{.ipei = ipei(), .login = true, .subscription = key}, 1);
    }
    void log_out() {
        if (one_in(3))
            users().handsets.unassign_handset(ipei());
    }

    void compare(const std::string& name) {
        SCOPED_TRACE(name);
        const ldap_entry entry = rig_.entry(name);
        const pbx_user* at_pbx = rig_.pbx().users().find_user_by_cn(name);
        const dectuser* at_dect = users().users.find_cn(name);
        ASSERT_EQ(!at_pbx, entry.attributes.empty());
        ASSERT_EQ(!at_dect, entry.attributes.empty());
        if (!at_pbx)
            return;
        const user_record record = user_record::read(entry);
        EXPECT_TRUE(at_pbx->record() == record);
        EXPECT_EQ(at_dect->guid, record.guid);
        EXPECT_EQ(at_dect->address.dn.view(), record.dn);
        EXPECT_EQ(at_dect->critical, record.critical);
        EXPECT_EQ(at_dect->auth.view(), entry.value("auth"));

        const wanted_values& wanted = wanted_[record.guid];
        EXPECT_EQ(record.text, wanted.text.second);
        EXPECT_EQ(entry.value("auth"), wanted.auth.second);

        const std::vector<std::string> values = entry.values("pbx");
        const auto gw_text = std::ranges::find_if(
            values, [](const std::string& value) { return value.starts_with("<gw"); });
        ASSERT_TRUE(gw_text != values.end());
        const std::optional<gw_value> gw = gw_value::read(*gw_text);
        ASSERT_TRUE(gw);
        const dectendpoint* handset = at_dect->handset.get();
        ASSERT_TRUE(handset || !gw->ipei) << gw->ipei.c_str();
        if (!handset)
            return;
        EXPECT_EQ(handset->ipei, gw->ipei.view());
        EXPECT_EQ(handset->fc.view(), gw->fc.view());
        EXPECT_EQ(handset->authentication_code, gw->ac.view());
        EXPECT_EQ(lib_string("%H", handset->subscription), gw->subs.view());
    }

    dect_users_rig rig_;
    std::optional<late_answers> to_pbx_, to_dect_;
    std::list<requester> requesters_;
    std::map<guid, wanted_values> wanted_;
    unsigned changes_ = 0;
};

} // namespace

TEST(shared_directory, both_agree_after_random_changes) {
    play_at_random<shared_entries_disorder>(300, 60, {});
}

} // namespace tarv_os
