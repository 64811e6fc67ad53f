#include "platform/loopback_http.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <string_view>
#include <utility>

#include "platform/ascii.h"

namespace kolva::platform {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kMostBytes = 4u << 20;
constexpr std::string_view kLineEnd = "\r\n";

// Puts an answer together from the pieces that arrive.
class AnswerReader {
 public:
  enum class State { open, done, refused };

  State add(std::string_view bytes) {
    const size_t before = bytes_.size();
    bytes_ += bytes;
    if (body_ == 0 && !read_head(before)) return open_or_refused();
    if (chunked_) return read_chunks();
    if (!length_) return open_or_refused();
    if (bytes_.size() - body_ < *length_) return open_or_refused();
    answer_.body = bytes_.substr(body_, *length_);
    return State::done;
  }

  // The server closed the connection.
  State end() {
    if (refused_ || body_ == 0 || chunked_ || length_) return State::refused;
    answer_.body = bytes_.substr(body_);
    return State::done;
  }

  HttpAnswer take() { return std::move(answer_); }

 private:
  State open_or_refused() const {
    return refused_ || bytes_.size() > kMostBytes ? State::refused : State::open;
  }

  template <typename Number>
  static bool number(std::string_view text, Number* value, int base = 10) {
    return std::from_chars(text.data(), text.data() + text.size(), *value, base).ec == std::errc();
  }

  static std::string_view header(std::string_view head, std::string_view name) {
    const size_t begin = head.find(std::string(kLineEnd) + std::string(name) + ":");
    if (begin == std::string_view::npos) return {};
    head.remove_prefix(begin + kLineEnd.size() + name.size() + 1);
    head = head.substr(0, head.find(kLineEnd));
    return head.substr(std::min(head.find_first_not_of(" \t"), head.size()));
  }

  bool read_head(size_t before) {
    constexpr std::string_view kHeadEnd = "\r\n\r\n";
    const size_t end = bytes_.find(kHeadEnd, before - std::min(before, kHeadEnd.size() - 1));
    if (end == std::string::npos) return false;
    const std::string head = ascii_lower(bytes_.substr(0, end));
    const size_t blank = head.find(' ');
    refused_ = !head.starts_with("http/") || blank == std::string::npos ||
               !number(std::string_view(head).substr(blank + 1), &answer_.status) ||
               answer_.status < 100 || answer_.status > 599;
    chunked_ = header(head, "transfer-encoding").find("chunked") != std::string_view::npos;
    const std::string_view length = header(head, "content-length");
    if (!chunked_ && !length.empty()) {
      refused_ |= !number(length, &length_.emplace()) || *length_ > kMostBytes;
    }
    body_ = next_chunk_ = end + kHeadEnd.size();
    return !refused_;
  }

  State read_chunks() {
    constexpr size_t kLongestSizeLine = 4096;
    for (;;) {
      const size_t line_end = bytes_.find(kLineEnd, next_chunk_);
      if (line_end == std::string::npos) {
        refused_ |= bytes_.size() - next_chunk_ > kLongestSizeLine;
        return open_or_refused();
      }
      size_t size = 0;
      const std::string_view line(bytes_.data() + next_chunk_, line_end - next_chunk_);
      if (!number(line, &size, 16) || size > kMostBytes) return State::refused;
      if (size == 0) return State::done;
      const size_t data = line_end + kLineEnd.size();
      if (bytes_.size() < data + size + kLineEnd.size()) return open_or_refused();
      answer_.body.append(bytes_, data, size);
      next_chunk_ = data + size + kLineEnd.size();
    }
  }

  std::string bytes_;
  size_t body_ = 0;  // where it begins; 0 until the head is complete
  size_t next_chunk_ = 0;
  bool chunked_ = false;
  bool refused_ = false;
  std::optional<size_t> length_;
  HttpAnswer answer_;
};

class Socket {
 public:
  Socket() : fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {}
  ~Socket() {
    if (fd >= 0) ::close(fd);
  }
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  // Our own port; 0 when there is none.
  uint16_t port() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    const bool known = ::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size) == 0;
    return known ? ntohs(address.sin_port) : 0;
  }

  const int fd;
};

sockaddr_in loopback(uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// One request, with the time that is left for it.
struct Exchange {
  const CancelSignal& cancel;
  Clock::time_point end;
  Socket socket;

  int left_ms() const {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
    return static_cast<int>(std::clamp<int64_t>(left.count(), 0, 1'000'000));
  }

  bool wait(short events) const {
    while (!cancel.cancelled()) {
      const int left = left_ms();
      if (left < 1) return false;
      pollfd both[] = {{socket.fd, events, 0}, {cancel.fd(), POLLIN, 0}};
      const int ready = ::poll(both, 2, left);
      if (ready < 0 && errno != EINTR) return false;
      if (ready > 0 && both[1].revents) return false;
      if (ready > 0) return true;
    }
    return false;
  }

  bool connect(uint16_t port) const {
    const sockaddr_in address = loopback(port);
    if (::connect(socket.fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
      return true;
    }
    if ((errno != EINPROGRESS && errno != EINTR) || !wait(POLLOUT)) return false;
    int error = 0;
    socklen_t size = sizeof error;
    return ::getsockopt(socket.fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
  }

  bool send(std::string_view text) const {
    while (!text.empty()) {
      const ssize_t sent = ::send(socket.fd, text.data(), text.size(), MSG_NOSIGNAL);
      if (sent > 0) {
        text.remove_prefix(static_cast<size_t>(sent));
      } else if (sent == 0 || (errno != EINTR && (errno != EAGAIN || !wait(POLLOUT)))) {
        return false;
      }
    }
    return true;
  }

  HttpAnswer receive() const {
    AnswerReader reader;
    AnswerReader::State state = AnswerReader::State::open;
    while (state == AnswerReader::State::open && wait(POLLIN)) {
      char buffer[16384];
      const ssize_t length = ::recv(socket.fd, buffer, sizeof buffer, 0);
      if (length > 0) {
        state = reader.add({buffer, static_cast<size_t>(length)});
      } else if (length == 0) {
        state = reader.end();
      } else if (errno != EINTR && errno != EAGAIN) {
        break;
      }
    }
    return state == AnswerReader::State::done ? reader.take() : HttpAnswer();
  }
};

}  // namespace

uint16_t free_port() {
  const Socket socket;
  const sockaddr_in address = loopback(0);
  const bool bound =
      ::bind(socket.fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  return bound ? socket.port() : 0;
}

void LoopbackHttp::use_server(uint16_t port, std::string key) {
  port_ = port;
  key_ = std::move(key);
  foreign_ = false;
}

HttpAnswer LoopbackHttp::request(const std::string& path, const std::string* body, int timeout_ms) {
  const Exchange exchange{cancel_, Clock::now() + std::chrono::milliseconds(timeout_ms), {}};
  if (port_ == 0 || cancel_.cancelled()) return {};
  if (exchange.socket.fd < 0 || !exchange.connect(port_)) return {};
  const uint16_t own_port = exchange.socket.port();
  if (own_port == 0 || own_port == port_) return {};  // a socket can reach itself

  constexpr int kLongestPause = 20;
  for (int pause = 1;; pause = std::min(2 * pause, kLongestPause)) {
    const ChildProcess::Peer peer = child_.peer(port_, own_port);
    if (peer == ChildProcess::Peer::child) break;
    if (!child_.running()) return {};
    if (peer == ChildProcess::Peer::foreign) {
      foreign_ = true;
      return {};
    }
    if (exchange.left_ms() < 1 || !cancel_.sleep_ms(pause)) return {};
  }

  std::string text = (body ? "POST " : "GET ") + path +
                     " HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(port_) +
                     "\r\nAuthorization: Bearer " + key_ + "\r\nConnection: close\r\n";
  if (body) {
    text += "Content-Type: application/json\r\nContent-Length: " + std::to_string(body->size()) +
            "\r\n\r\n" + *body;
  } else {
    text += kLineEnd;
  }
  if (!exchange.send(text)) return {};
  HttpAnswer answer = exchange.receive();
  if (answer.status != 0) ++responses_;
  return answer;
}

}  // namespace kolva::platform
