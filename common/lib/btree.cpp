#include "common/lib/btree.h"

#include "common/os/debug.h"

#include <utility>

namespace tarv_os {

btree_node::~btree_node() {
    if (parent_)
        btree_base::detach(*this);
}

void btree_base::duplicate_key() {
    assertion_failed("btree-put");
}

void btree_base::hang(btree_node& parent, bool at, btree_node* child) {
    parent.child_[at] = child;
    if (child)
        child->parent_ = &parent;
    if (parent.count_) // only the head has the count 0
        parent.count_ = count_of(parent.child_[left]) + count_of(parent.child_[right]) + 1;
}

// Moves the child on the heavy side up, above the node.
btree_node* btree_base::rotate(btree_node& node, bool heavy) {
    btree_node& risen = *node.child_[heavy];
    hang(node, heavy, risen.child_[!heavy]);
    hang(risen, !heavy, &node);
    return &risen;
}

// Rebalances a subtree in which at most the top node is out of balance, and returns its new root.
// Rotates as soon as the outer grandchild outweighs the light side, so that keys inserted in order
// give a full tree.
btree_node* btree_base::balance(btree_node& node) {
    const bool heavy = count_of(node.child_[right]) > count_of(node.child_[left]);
    const uint32_t light_weight = weight(node.child_[!heavy]);
    btree_node* child = node.child_[heavy];
    if (!child)
        return &node;
    const uint32_t outer = weight(child->child_[heavy]);
    const uint32_t inner = weight(child->child_[!heavy]);
    if (weight(child) > 3 * light_weight && inner >= 2 * outer)
        hang(node, heavy, rotate(*child, !heavy));
    else if (outer <= light_weight)
        return &node;
    return rotate(node, heavy);
}

// Joins two balanced trees of any weight and a node that sorts between them.
btree_node* btree_base::join(btree_node* before, btree_node& middle, btree_node* after) {
    btree_node* root = &middle;
    if (weight(before) > 3 * weight(after)) {
        root = before;
        hang(*root, right, join(root->child_[right], middle, after));
    } else if (weight(after) > 3 * weight(before)) {
        root = after;
        hang(*root, left, join(before, middle, root->child_[left]));
    } else {
        hang(middle, left, before);
        hang(middle, right, after);
    }
    return balance(*root);
}

// Joins two adjacent trees, by merging the heavier one into the near end of the lighter one.
btree_node* btree_base::merge(btree_node* before, btree_node* after) {
    if (!before || !after)
        return before ? before : after;
    if (count_of(after) < count_of(before))
        return join(merge(before, after->child_[left]), *after, after->child_[right]);
    return join(before->child_[left], *before, merge(before->child_[right], after));
}

// Restores counts and balance from a node up to the root.
void btree_base::rebalance_from(btree_node* from) {
    while (from->count_) {
        btree_node& parent = *from->parent_;
        hang(parent, parent.child_[right] == from, balance(*from));
        from = &parent;
    }
}

void btree_base::put(btree_node& node, btree_node* parent, bool at) {
    if (node.parent_)
        duplicate_key();
    if (!parent) {
        hang(head_, left, &node);
        return;
    }
    hang(*parent, at, &node);
    rebalance_from(parent);
}

void btree_base::detach(btree_node& node) {
    btree_node& parent = *node.parent_;
    hang(parent, parent.child_[right] == &node, merge(node.child_[left], node.child_[right]));
    node.parent_ = node.child_[left] = node.child_[right] = nullptr;
    node.count_ = 1;
    rebalance_from(&parent);
}

void btree_base::get(btree_node& node) {
    const btree_node* top = &node;
    while (top->parent_)
        top = top->parent_;
    if (top != &head_)
        assertion_failed("btree-get");
    detach(node);
}

btree_node* btree_base::outermost(side at) const {
    btree_node* node = root();
    while (node && node->child_[at])
        node = node->child_[at];
    return node;
}

btree_node* btree_base::neighbour(const btree_node& node, side at) {
    if (btree_node* nearest = node.child_[at]) {
        while (nearest->child_[!at])
            nearest = nearest->child_[!at];
        return nearest;
    }
    const btree_node* up = &node;
    while (up->parent_ && up->parent_->child_[at] == up)
        up = up->parent_;
    return up->parent_ && up->parent_->count_ ? up->parent_ : nullptr;
}

void btree_base::clear() {
    forget(std::exchange(head_.child_[left], nullptr));
}

void btree_base::forget(btree_node* subtree) {
    if (!subtree)
        return;
    for (btree_node*& child : subtree->child_)
        forget(std::exchange(child, nullptr));
    subtree->parent_ = nullptr;
    subtree->count_ = 1;
}

} // namespace tarv_os
