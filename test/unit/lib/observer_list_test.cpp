#include "common/lib/observer_list.h"

#include <gtest/gtest.h>

#include <map>

using namespace tarv_os;

namespace {

struct listener : observer {
    char name = 0;
};

struct audience_of_four {
    audience_of_four() {
        for (const char name : {'a', 'b', 'c', 'd'})
            add(name);
    }
    void add(char name) {
        members[name].name = name;
        list->add(members[name]);
    }
    // Notifies all listeners, of which 'b' calls `by_b`. Returns the names of those that were
    // notified.
    std::string notified_during(const std::function<void(audience_of_four&)>& by_b) {
        std::string names;
        list->notify([&](const listener& each) {
            if ((names += each.name).back() == 'b')
                by_b(*this);
        });
        return names;
    }

    std::map<char, listener> members;
    std::unique_ptr<observer_list<listener>> list = std::make_unique<observer_list<listener>>();
};

TEST(observer_lists, may_change_while_they_are_walked) {
    using self = audience_of_four;
    const std::pair<std::function<void(self&)>, const char*> cases[] = {
        {[](self& all) { all.members.erase('b'); }, "abcd"},
        {[](self& all) { all.members.erase('c'); }, "abd"},
        {[](self& all) { all.members.clear(); }, "ab"},
        {[](self& all) { all.add('e'); }, "abcd"},
        {[](self& all) { all.add('b'); }, "abcd"},
        {[](self& all) { all.list.reset(); }, "ab"},
        {[](self& all) { all.notified_during([](self& inner) { inner.members.erase('c'); }); },
         "abd"},
    };
    for (const auto& [by_b, expected] : cases)
        EXPECT_EQ(self().notified_during(by_b), expected);
}

} // namespace
