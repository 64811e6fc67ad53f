#pragma once

// A queue without locks for many producers and one consumer. It owns no nodes: a
// node lies in one queue at a time, and belongs to the consumer once popped.

#include <atomic>

namespace mivora {

class MPSCQueue {
 public:
  struct Node {
    std::atomic<Node*> next{nullptr};
  };

  MPSCQueue() : newest_(&stub_), oldest_(&stub_) {}
  MPSCQueue(const MPSCQueue&) = delete;
  MPSCQueue& operator=(const MPSCQueue&) = delete;

  // Any thread. True when the queue was empty.
  bool push(Node* node) {
    node->next.store(nullptr, std::memory_order_relaxed);
    Node* const before = newest_.exchange(node, std::memory_order_acq_rel);
    before->next.store(node, std::memory_order_release);
    return before == &stub_;
  }

  // The consumer only. Null when the queue is empty, and also for a moment while
  // a push is half done.
  Node* pop() {
    bool end = false;
    return pop_and_check_end(&end);
  }

  // `end` tells the two apart.
  Node* pop_and_check_end(bool* end) {
    *end = false;
    Node* node = oldest_;
    Node* next = node->next.load(std::memory_order_acquire);
    if (node == &stub_) {
      if (!next) {
        *end = newest_.load(std::memory_order_acquire) == &stub_;
        return nullptr;
      }
      oldest_ = node = next;
      next = node->next.load(std::memory_order_acquire);
    }
    if (!next) {
      if (newest_.load(std::memory_order_acquire) != node) return nullptr;
      push(&stub_);  // the last node can only leave when another follows it
      next = node->next.load(std::memory_order_acquire);
      if (!next) return nullptr;
    }
    oldest_ = next;
    return node;
  }

 private:
  std::atomic<Node*> newest_;
  alignas(64) Node* oldest_;  // away from what the producers write
  Node stub_;
};

}  // namespace mivora
