/*
 * Holds the one shared instance, built on the first call.
 */
#include "vexa/front/vexa_rerank.h"

namespace mivora {

VexaRerank& VexaRerank::instance() {
  static VexaRerank front;
  return front;
}

}  // namespace mivora
