// Times two ways of doing the same work, in turns and in one run, and prints how they compare. One thread.
//
//   int main() {
//     Compare("crc32 of 1 MiB", [&] { Use(VYR_ComputeCRC32(0, data, size)); },
//             "zlib", [&] { Use(crc32(0, data, size)); });
//   }
#pragma once
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

// Makes the compiler believe that a value is needed.
template <class T>
inline void Use(const T &value) {
  asm volatile("" : : "r,m"(value) : "memory");
}

// Nanoseconds of one call, from calls calls in a row.
template <class Work>
double TimeCalls(Work &&work, long calls) {
  auto start = std::chrono::steady_clock::now();
  for (long i = 0; i < calls; ++i) work();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / calls;
}

// How many calls take about a hundredth of a second.
template <class Work>
long CallsForARound(Work &&work) {
  long calls = 1;
  while (TimeCalls(work, calls) * calls < 1e7 && calls < 1l << 30) calls *= 2;
  return calls;
}

inline double Median(std::vector<double> times) {
  std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
  return times[times.size() / 2];
}

// Prints the median time of ours and of the peer, and peer / ours: above 1 we are faster.
template <class Ours, class Peer>
double Compare(const char *name, Ours &&ours, const char *peer_name, Peer &&peer, int rounds = 21) {
  long our_calls = CallsForARound(ours), peer_calls = CallsForARound(peer);
  std::vector<double> our_times, peer_times;
  for (int i = 0; i < rounds; ++i) {
    our_times.push_back(TimeCalls(ours, our_calls));
    peer_times.push_back(TimeCalls(peer, peer_calls));
  }
  double our_time = Median(our_times), peer_time = Median(peer_times), ratio = peer_time / our_time;
  std::printf("%-36s %12.1f ns   %-24s %12.1f ns   x %.2f\n", name, our_time, peer_name, peer_time, ratio);
  return ratio;
}
