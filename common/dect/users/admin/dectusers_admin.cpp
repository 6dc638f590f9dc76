#include "common/dect/users/admin/dectusers_admin.h"

#include "common/dect/users/dectuser_table.h"

namespace tarv_os {

std::unique_ptr<dectusers_admin> dectusers_admin::create(users_admin& admin,
                                                         const modular_login& login) {
    std::unique_ptr<dectusers_admin> session(new dectusers_admin(admin, login));
    return login.admin && session->rights() ? std::move(session) : nullptr;
}

dectusers_admin::dectusers_admin(users_admin& admin, const modular_login& login)
    : admin_(admin), name_(login.user), only_views_(login.level) {
    if (!login.account)
        return;
    const dectuser* const user = admin.database.users.find_cn(login.account);
    user_ = user ? user->guid : guid();
    name_ = user ? user->address.cn : text();
}

std::optional<dect_rights> dectusers_admin::rights() const {
    const dectuser* const user = user_ ? admin_.database.users.find(*user_) : nullptr;
    if (user_ && (!user || user->admin == dect_rights::none))
        return std::nullopt;
    return only_views_ ? dect_rights::cf_grp : user ? user->admin : dect_rights::none;
}

packet dectusers_admin::cmd(packet command) {
    constexpr int max_length = 2047;
    constexpr size_t max_words = 400;
    serial* const requester = client().get();
    if (!requester)
        return {};
    std::string line = command.str();
    const command_words cut = lib_tokenize(line.data(), max_words, word_rule::quotes_and_groups);
    if (command.length() >= max_length || cut.words.size() >= max_words)
        return packet("<error text='too many arguments'/>");
    const std::optional<dect_rights> present = rights();
    return present ? admin_.run({*requester, cut.words, *present, name_, user_}) : packet("?\r\n");
}

modular_session::upload_answer dectusers_admin::data(serial&, packet, bool) {
    return {packet("<info name='Unknown' cause='unused mode.'/>")};
}

} // namespace tarv_os
