#include "common/dect/users/admin/dectusers_admin.h"

#include "common/dect/users/dectuser_table.h"

namespace tarv_os {

std::unique_ptr<dectusers_admin> dectusers_admin::create(users_admin& admin,
                                                         const modular_login& login) {
    const dectuser* const user =
        login.account ? admin.database.users.find_cn(login.account) : nullptr;
    if (!login.admin || (login.account && (!user || user->admin == dect_rights::none)))
        return nullptr;
    std::unique_ptr<dectusers_admin> session(new dectusers_admin(admin));
    if (login.level)
        session->rights_ = dect_rights::cf_grp;
    else if (user)
        session->rights_ = user->admin;
    session->user_ = user ? user->address.cn : text(login.user);
    session->is_one_of_us_ = user;
    return session;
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
    return admin_.run({*requester, cut.words, rights_, user_, is_one_of_us_});
}

modular_session::upload_answer dectusers_admin::data(serial&, packet, bool) {
    return {packet("<info name='Unknown' cause='unused mode.'/>")};
}

} // namespace tarv_os
