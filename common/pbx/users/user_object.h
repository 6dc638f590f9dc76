// Objects that a user has because of its record: the logic of a special object (pbx_pseudo_user),
// and the display of a group's calls (pbx_gi).
#pragma once

#include "common/pbx/pbx_pseudo.h"

namespace tarv_os {

// Shows the calls of a group on a user's phones, from start() until it is deleted.
class pbx_gi {
public:
    using maker = std::unique_ptr<pbx_gi> (*)(pbx_user& user, std::string_view group);
    static inline constinit maker create = nullptr; // set by the file that implements it

    virtual ~pbx_gi() = default;
    virtual void start() = 0;
};

class user_object {
public:
    explicit user_object(pbx_user& user) : user_(user) {}

    // pseudo() and handler() are null for a plain user, and for an unknown type.
    pbx_pseudo_user* pseudo() const { return pseudo_.get(); }
    const pbx_pseudo_handler* handler() const { return pseudo_ ? handler_ : nullptr; }

    // The `pseudo` element in the form in which the object writes its settings.
    std::string stored_element() const;

    void update(); // applies the user's present record
    // Call when the object has changed its own settings. The next update then replaces the object,
    // even if the user's `pseudo` element is the same as before.
    void set_outdated() { outdated_ = true; }
    bool is_outdated() const { return outdated_; }
    void end();

private:
    void update_pseudo(const std::string& element);
    void update_indication(const std::string& group);

    pbx_user& user_;
    std::string element_; // `pseudo` element with which the object was last updated
    bool outdated_ = false;
    const pbx_pseudo_handler* handler_ = nullptr;
    std::unique_ptr<pbx_pseudo_user> pseudo_;
    std::string indicated_group_;
    std::unique_ptr<pbx_gi> indication_;
};

} // namespace tarv_os
