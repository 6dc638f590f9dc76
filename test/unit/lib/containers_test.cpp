#include "common/lib/btree.h"
#include "common/lib/int_array.h"
#include "common/lib/list.h"

#include "common/os/memory.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

using namespace tarv_os;

namespace {

struct number : btree_node {
    int value;
    explicit number(int value) : value(value) {}
};

// Checks the tree's own rules: all counts are right, and no subtree has more than three times the
// weight of its sibling.
struct number_tree : btree<number, &number::value> {
    std::string shape() const { return shape_of(root()); }
    int middle() const { return static_cast<const number*>(root())->value; }
    int depth() const { return depth_of(root()); }

private:
    static std::string shape_of(const btree_node* at) {
        if (!at)
            return "-";
        std::string text = std::to_string(static_cast<const number*>(at)->value);
        if (child(*at, false) || child(*at, true))
            text += "(" + shape_of(child(*at, false)) + " " + shape_of(child(*at, true)) + ")";
        return text;
    }
    static int depth_of(const btree_node* at) {
        if (!at)
            return 0;
        const uint32_t left = count_of(child(*at, false)), right = count_of(child(*at, true));
        EXPECT_EQ(count_of(at), left + right + 1);
        EXPECT_LE(std::max(left, right) + 1, 3 * (std::min(left, right) + 1));
        return 1 + std::max(depth_of(child(*at, false)), depth_of(child(*at, true)));
    }
};

struct numbers_test : testing::Test {
    std::map<int, number> all; // must be destroyed after the tree
    number_tree tree;

    void put(int value) { tree.put(all.try_emplace(value, value).first->second); }
    void get(int value) { all.erase(value); }
};

} // namespace

TEST_F(numbers_test, shape_follows_the_weights) {
    for (int value : {1, 2, 3})
        put(value);
    EXPECT_EQ(tree.shape(), "2(1 3)");
    for (int value : {4, 5, 6, 7})
        put(value);
    EXPECT_EQ(tree.shape(), "4(2(1 3) 6(5 7))");
    tree.clear();
    all.clear();
    for (int value : {50, 20, 70, 10, 30, 60, 80, 25})
        put(value);
    get(50);
    EXPECT_EQ(tree.shape(), "70(20(10 30(25 60)) 80)");
    EXPECT_EQ(tree.count(), 7u);
}

TEST_F(numbers_test, stays_flat_for_any_order) {
    constexpr int half = 5000;
    for (int i = 0; i < half; ++i) { // adds numbers from both ends towards the middle
        put(i);
        put(2 * half - i);
    }
    EXPECT_LE(tree.depth(), 24);
    while (!tree.empty()) { // removes the middle number each time
        get(tree.middle());
        if (tree.count() % 100 == 0) {
            ASSERT_LE(tree.depth(), 24);
        }
    }
}

TEST_F(numbers_test, finds_the_same_as_an_ordered_set) {
    std::mt19937 random(1);
    const auto value_of = [](const number* n) { return n ? n->value : -1; };
    std::set<int> model;
    for (int i = 0; i < 3000; ++i) {
        const int key = static_cast<int>(random() % 500);
        if (model.erase(key))
            get(key);
        else if (model.insert(key).second)
            put(key);

        const int asked = static_cast<int>(random() % 500);
        const auto at = [&](auto it) { return it == model.end() ? -1 : *it; };
        const auto before = [&](auto it) { return it == model.begin() ? -1 : *std::prev(it); };
        EXPECT_EQ(value_of(tree.find(asked)), at(model.find(asked)));
        EXPECT_EQ(value_of(tree.find_ge(asked)), at(model.lower_bound(asked)));
        EXPECT_EQ(value_of(tree.find_next(asked)), at(model.upper_bound(asked)));
        EXPECT_EQ(value_of(tree.find_le(asked)), before(model.upper_bound(asked)));
        EXPECT_EQ(value_of(tree.find_prev(asked)), before(model.lower_bound(asked)));
    }
    tree.depth();
    std::vector<int> walked;
    for (number& n : tree)
        walked.push_back(n.value);
    EXPECT_EQ(walked, std::vector<int>(model.begin(), model.end()));
    const number* from_behind = tree.last();
    for (auto it = model.rbegin(); it != model.rend(); ++it) {
        EXPECT_EQ(value_of(from_behind), *it);
        from_behind = tree.previous(*from_behind);
    }
}

TEST_F(numbers_test, put_parent_returns_a_neighbour_of_the_new_element) {
    bool precedes = true;
    number first(1);
    EXPECT_EQ(tree.put_parent(first, precedes), nullptr);
    EXPECT_FALSE(precedes);
    for (int value : {9, 3, 7, 5, 4, 6, 2, 8}) {
        number& made = all.try_emplace(value, value).first->second;
        const number* neighbour = tree.put_parent(made, precedes);
        EXPECT_EQ(neighbour, precedes ? tree.next(made) : tree.previous(made));
    }
}

TEST_F(numbers_test, misuse_ends_the_run) {
    put(1);
    number twin(1), in_other_tree(2);
    number_tree other;
    other.put(in_other_tree);
    EXPECT_EXIT(tree.put(twin), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(tree.put(in_other_tree), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(tree.get(in_other_tree), testing::ExitedWithCode(1), "");
}

namespace {

struct by_name : btree_node {};
struct by_alias : btree_node {};
struct person : by_name, by_alias, list_element {
    text name;
    std::string alias;
    person(const char* name, const char* alias) : name(name), alias(alias) {}
};

std::string names(const auto& people) {
    std::string all;
    for (const person& p : people)
        all += p.name.c_str();
    return all;
}

} // namespace

TEST(btree, texts_are_ordered_by_their_bytes) {
    btree<person, &person::name, by_name> names_tree;
    btree<person, &person::alias, by_alias> aliases;
    person a("\xc3\xa4", "b"), b("Z", "c"), c("a", "a");
    for (person* p : {&a, &b, &c}) {
        names_tree.put(*p);
        aliases.put(*p);
    }
    EXPECT_EQ(names(names_tree), "Za\xc3\xa4");
    EXPECT_EQ(names(aliases), "a\xc3\xa4Z");
    EXPECT_EQ(names_tree.find("Z"), &b);
    EXPECT_EQ(names_tree.find("z"), nullptr);
    EXPECT_EQ(aliases.find(std::string_view("cx").substr(0, 1)), &b);
    const char* const none = nullptr;
    EXPECT_EQ(names_tree.find_next(none), &b);
    EXPECT_EQ(names_tree.find_prev(none), &a);
    EXPECT_EQ(names_tree.find(none), nullptr);
}

TEST(list, keeps_each_object_once) {
    person a("a", ""), b("b", ""), c("c", ""), d("d", "");
    list<person> one, two;
    EXPECT_TRUE(one.put_tail(b) && one.put_head(a) && two.put_tail(c));
    EXPECT_FALSE(one.put_tail(c));
    EXPECT_FALSE(one.insert_after(&c, d) || one.insert_before(&c, d));
    EXPECT_FALSE(one.remove(c));
    EXPECT_EQ(names(one) + " " + names(two), "ab c");

    using place = list<person>::place;
    const struct {
        std::function<bool()> insert;
        const char* result;
    } inserts[] = {
        {[&] { return one.insert_after(&a, d); }, "adb"},
        {[&] { return one.insert_after(nullptr, d); }, "dab"},
        {[&] { return one.insert_before(&b, d); }, "adb"},
        {[&] { return one.insert_before(nullptr, d); }, "dab"},
        {[&] { return one.insert(place::before, &a, d); }, "dab"},
        {[&] { return one.insert(place::before, nullptr, d); }, "abd"},
        {[&] { return one.insert(place::after, &b, d); }, "abd"},
        {[&] { return one.insert(place::after, nullptr, d); }, "dab"},
    };
    for (const auto& [insert, result] : inserts) {
        EXPECT_TRUE(insert());
        EXPECT_EQ(names(one), result);
        EXPECT_EQ(one.count(), 3u);
        d.list_element::remove();
    }
    EXPECT_EQ(one.get_head(), &a);
    EXPECT_EQ(one.last(), &b);
}

TEST(list, objects_destroyed_during_a_walk_leave_the_list) {
    list<person> all;
    std::vector<std::unique_ptr<person>> people;
    for (const char* name : {"a", "b", "c"})
        all.put_tail(*people.emplace_back(std::make_unique<person>(name, "")));
    for (person& p : all)
        if (p.name == "b")
            people[1].reset();
    EXPECT_EQ(names(all), "ac");
}

TEST(owning_list, destroys_remaining_objects_from_the_head) {
    struct child : list_element {
        std::string& log;
        char name;
        child(std::string& log, char name) : log(log), name(name) {}
        ~child() { log += name; }
    };
    std::string log;
    {
        owning_list<child> all;
        for (char name : {'b', 'c', 'd'})
            all.put_tail(std::make_unique<child>(log, name));
        child& first = all.put_head(std::make_unique<child>(log, 'a'));
        child& second = *all.next(first);
        std::unique_ptr<child> kept = all.remove(first);
        all.remove(second);
        EXPECT_EQ(log, "b");
        EXPECT_EQ(all.remove(*kept), nullptr);
    }
    EXPECT_EQ(log, "bacd");
}

TEST(int_array, keeps_the_order_of_its_values) {
    int_array array, other;
    EXPECT_TRUE(array.add_unique(5) && array.add_head_unique(4) && !array.add_unique(4));
    array.add(5);
    array.add_head(3); // now 3 4 5 5
    EXPECT_EQ(array.find(5), 2);
    EXPECT_TRUE(array.remove(5));
    EXPECT_FALSE(array.remove(9) || array.remove_at(3) || array.remove_at(-1));
    array.set(0, 7);
    array.set(3, 8);
    array.move_to(other);
    EXPECT_EQ(std::vector<uintptr_t>(other.begin(), other.end()),
              (std::vector<uintptr_t>{7, 4, 5}));
    EXPECT_EQ(other.get(-1) + other.get(3) + array.count(), 0u);
}
