// Notifies observers, which may be destroyed meanwhile, or destroy the list itself.
//
//     struct line_observer : observer {
//         virtual void line_down() = 0;
//     };
//     observer_list<line_observer> observers;
//     observers.notify(&line_observer::line_down);
#pragma once

#include <cstdint>
#include <functional>

namespace tarv_os {

class observer_list_base;

// Base class of observer interfaces. An observer is in at most one list, and leaves it when it is
// destroyed.
class observer {
public:
    observer() = default;
    observer(const observer&) = delete;
    observer& operator=(const observer&) = delete;

    bool observing() const { return list_; }
    void stop_observing();

protected:
    ~observer() { stop_observing(); }

private:
    friend class observer_list_base;

    observer_list_base* list_ = nullptr;
    observer* next_ = nullptr;
    observer* previous_ = nullptr;
    uint64_t number_ = 0; // observers added later have higher numbers
};

class observer_list_base {
public:
    observer_list_base(const observer_list_base&) = delete;
    observer_list_base& operator=(const observer_list_base&) = delete;

    bool empty() const { return !first_; }

protected:
    observer_list_base() = default;
    ~observer_list_base();

    void add(observer& added);
    void remove(observer& removed);
    observer* first() const { return first_; }
    bool holds(const observer* candidate) const;

    // Visits the observers that are in the list when the walk starts and still there when their
    // turn comes.
    class walk {
    public:
        explicit walk(const observer_list_base& list);
        walk(const walk&) = delete;
        ~walk();
        observer* next();

    private:
        friend class observer_list_base;
        const observer_list_base* list_; // null once the list is destroyed
        walk* outer_;
        observer* next_;
        uint64_t last_number_;
    };

private:
    friend class observer;

    observer* first_ = nullptr;
    observer* last_ = nullptr;
    uint64_t last_number_ = 0;
    mutable walk* walks_ = nullptr; // the innermost walk in progress
};

// A list of observers, which it doesn't own. Notifies them in the order in which they were added.
template <class Observer>
class observer_list : public observer_list_base {
public:
    // The observer leaves its previous list.
    void add(Observer& added) { observer_list_base::add(added); }
    // Removes an observer. Does nothing if it isn't in this list.
    void remove(Observer& removed) { observer_list_base::remove(removed); }
    Observer* first() const { return static_cast<Observer*>(observer_list_base::first()); }
    // True if the observer is in this list. The pointer is only compared, so the observer may
    // already be destroyed.
    bool holds(const Observer* candidate) const { return observer_list_base::holds(candidate); }

    // Calls a member function of each observer, or a function with each observer as its argument.
    // Skips observers that are added during the walk.
    template <class Message, class... Values>
    void notify(Message message, Values&&... values) const {
        for (walk all(*this); observer* next = all.next();)
            std::invoke(message, static_cast<Observer&>(*next), values...);
    }
};

} // namespace tarv_os
