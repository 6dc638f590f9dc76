// Writes changes of users to the directory.
#pragma once

#include "common/dect/protocol/users_message.h"
#include "common/dect/users/directory_link.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/user_change.h"

#include <list>

namespace tarv_os {

class user_writer {
public:
    enum class number_check : uint8_t { off, on };

    explicit user_writer(users_context& database) : database_(database) {}

    // The user identified by the GUID of a form; null if there is none.
    const dectuser* find_user(const submitted_user& wanted) const;

    // Returns an error text, or null if the request was sent. Without `user`, changes the user with
    // the submitted GUID, or adds a new user.
    const char* save(const submitted_user& wanted, const dectuser* user, number_check numbers,
                     directory_link::ended then = {});
    const char* remove(const guid& id, directory_link::ended then);

    // Writes a handset to its user's entry. Does nothing for a handset without user.
    void save_handset(const dectendpoint& handset, gw_value::order order,
                      directory_link::ended then);
    // Writes one changed attribute of the element "gw" to the entry of the handset's user.
    void save_attribute(const dectendpoint& handset, const char* name);
    // Writes a new subscription to the entry of the handset's user. The subscription takes effect
    // when the entry is read again.
    void save_subscription(const dectendpoint& handset, const users_subscription& agreed);
    // Removes the handset's IPEI from its user's entry, which keeps the handset's settings.
    void release_handset(const dectendpoint& handset, directory_link::ended then);

private:
    // Reserves the name and number of a pending save, so that no other user gets them.
    struct reservation {
        guid to; // GUID of the saved user; zero for a new user
        std::string cn;
        std::string digits;
    };
    const char* check(const submitted_user& wanted, const dectuser* user, const std::string& cn,
                      number_check numbers) const;
    bool is_reserved(const dectuser* to_other_than, auto test) const;
    directory_link::ended reserve(reservation what, directory_link::ended then);
    void save_value(const dectuser& user, std::string gw, directory_link::ended then);

    users_context& database_;
    std::list<reservation> reservations_;
};

} // namespace tarv_os
