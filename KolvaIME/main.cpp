#include <cstdio>

int main() {
  std::fputs("KolvaIME: typing is not built yet\n", stderr);
  return 1;
}
