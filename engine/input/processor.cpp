#include "engine/input/processor.h"

namespace mivora {

PageKey page_key(const KeyEvent& key, const Context& context) {
  if (key.vk == kVkPageUp) return PageKey::up;
  if (key.vk == kVkPageDown) return PageKey::down;
  if (key.modifiers & (kShiftModifier | kControlModifier | kAltModifier)) return PageKey::none;
  char character = 0;
  switch (key.vk) {
    case 187:
      character = '=';
      break;
    case 188:
      character = ',';
      break;
    case 189:
      character = '-';
      break;
    case 190:
      character = '.';
      break;
    case 219:
      character = '[';
      break;
    case 221:
      character = ']';
      break;
    default:
      return PageKey::none;
  }
  if (character == context.page_up_key) return PageKey::up;
  return character == context.page_down_key ? PageKey::down : PageKey::none;
}

bool is_cycle_key(const KeyEvent& key) {
  return key.vk == kVkTab && !(key.modifiers & (kControlModifier | kAltModifier));
}

int digit_index(uint32_t vk) {
  if (!is_digit_key(vk)) return -1;
  return vk == '0' ? 9 : static_cast<int>(vk - '1');
}

ProcessResult move_in_candidates(const KeyEvent& key, Context& context) {
  if (!context.composition.is_composing() || context.translation.entries.empty()) {
    return ProcessResult::rejected;
  }
  if (is_cycle_key(key)) {
    context.cycle_highlight(key.modifiers & kShiftModifier);
  } else if (key.vk == kVkDown) {
    context.move_to_next_candidate();
  } else if (key.vk == kVkUp) {
    context.move_to_previous_candidate();
  } else if (const PageKey page = page_key(key, context); page == PageKey::down) {
    context.request_next_page();
  } else if (page == PageKey::up) {
    context.request_previous_page(false);
  } else {
    return ProcessResult::rejected;
  }
  return ProcessResult::accepted;
}

ProcessResult request_candidate(int index, Context& context) {
  if (!context.composition.is_composing() || context.translation.entries.empty()) {
    return ProcessResult::rejected;
  }
  return context.request_candidate_selection(index) ? ProcessResult::candidate_selected
                                                    : ProcessResult::accepted;
}

}  // namespace mivora
