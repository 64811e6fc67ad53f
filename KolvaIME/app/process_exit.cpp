#include "KolvaIME/app/process_exit.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "KolvaIME/app/log.h"
#include "bridge/kvb_service.h"

namespace kolva {

void ProcessExit::prepare(int status) {
  if (kvb::KVBService::finishModelLoadsForExitWithTimeout(modelLoadLimit)) return;
  Log::error("the context model is still loading: ending without it");
  std::fflush(stdout);
  std::fflush(stderr);
  _exit(status);  // destructors would pull the model away under its loader
}

void ProcessExit::end(int status) {
  prepare(status);
  std::exit(status);
}

}  // namespace kolva
