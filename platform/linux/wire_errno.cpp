#include "platform/wire_errno.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

namespace kolva::platform {
namespace {

struct Number {
  int here;
  int on_the_wire;
};

// Both systems agree up to 34 but for EAGAIN.
constexpr int kLastShared = 34;
constexpr Number kNumbers[] = {
    {EAGAIN, 35},        {EDEADLK, 11},          {ENAMETOOLONG, 63},    {ENOLCK, 77},
    {ENOSYS, 78},        {ENOTEMPTY, 66},        {ELOOP, 62},           {ENOMSG, 91},
    {EIDRM, 90},         {ENOSTR, 99},           {ENODATA, 96},         {ETIME, 101},
    {ENOSR, 98},         {EREMOTE, 71},          {ENOLINK, 97},         {EPROTO, 100},
    {EMULTIHOP, 95},     {EBADMSG, 94},          {EOVERFLOW, 84},       {EILSEQ, 92},
    {EUSERS, 68},        {ENOTSOCK, 38},         {EDESTADDRREQ, 39},    {EMSGSIZE, 40},
    {EPROTOTYPE, 41},    {ENOPROTOOPT, 42},      {EPROTONOSUPPORT, 43}, {ESOCKTNOSUPPORT, 44},
    {ENOTSUP, 45},       {EPFNOSUPPORT, 46},     {EAFNOSUPPORT, 47},    {EADDRINUSE, 48},
    {EADDRNOTAVAIL, 49}, {ENETDOWN, 50},         {ENETUNREACH, 51},     {ENETRESET, 52},
    {ECONNABORTED, 53},  {ECONNRESET, 54},       {ENOBUFS, 55},         {EISCONN, 56},
    {ENOTCONN, 57},      {ESHUTDOWN, 58},        {ETOOMANYREFS, 59},    {ETIMEDOUT, 60},
    {ECONNREFUSED, 61},  {EHOSTDOWN, 64},        {EHOSTUNREACH, 65},    {EALREADY, 37},
    {EINPROGRESS, 36},   {ESTALE, 70},           {EDQUOT, 69},          {ECANCELED, 89},
    {EOWNERDEAD, 105},   {ENOTRECOVERABLE, 104},
};

}  // namespace

int wire_errno(int error) {
  const auto* found = std::find_if(std::begin(kNumbers), std::end(kNumbers),
                                   [&](const Number& number) { return number.here == error; });
  if (found != std::end(kNumbers)) return found->on_the_wire;
  return error >= 0 && error <= kLastShared ? error : EIO;
}

int errno_from_wire(int number) {
  const auto* found =
      std::find_if(std::begin(kNumbers), std::end(kNumbers),
                   [&](const Number& known) { return known.on_the_wire == number; });
  if (found != std::end(kNumbers)) return found->here;
  return number >= 0 && number <= kLastShared ? number : EIO;
}

}  // namespace kolva::platform
