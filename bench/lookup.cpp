// Look-ups of properties and of live handles, beside Abseil's hash map under a standard shared lock.
// peer: find absl::flat_hash_map in absl
#include <absl/container/flat_hash_map.h>
#include <absl/strings/string_view.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>

#include <thread>
#include <variant>
#include <vector>

#include "bench.h"

// The same work on four threads at once: work(i) with i from a quarter of its own.
template <class Work>
static auto OnFourThreads(Work work) {
  // The closure holds a copy of work, which may itself refer to locals of the caller, so it must
  // not outlive them.
  return [=] {
    std::vector<std::thread> threads;
    for (unsigned quarter = 0; quarter < 4; ++quarter) {
      threads.emplace_back([=] {
        // Each thread walks 25 numbers of its own: with quarter 2 they are 50 to 74. Taken modulo
        // 100, no two threads meet at the same set or handle, yet they share the outer lock.
        for (unsigned i = 0; i < 100000; ++i) work(25 * quarter + i % 25);
      });
    }
    for (std::thread &thread : threads) thread.join();
  };
}

using Value = std::variant<void *, std::string, int64_t, float, bool>;

// Sets by number, values by name, each map under its lock.
struct PeerSet {
  std::shared_mutex lock;
  absl::flat_hash_map<std::string, Value> values;
};
struct PeerSets {
  std::shared_mutex lock;
  // The pointers keep each PeerSet in its place when the map grows, as a shared_mutex cannot be
  // moved.
  absl::flat_hash_map<uint32_t, std::unique_ptr<PeerSet>> sets;

  // The lock is let go on return, so the result is good only as long as nobody erases the set.
  // Here sets are only added, before other threads start.
  PeerSet *Find(uint32_t id) {
    std::shared_lock hold(lock);
    auto set = sets.find(id);
    return set == sets.end() ? nullptr : set->second.get();
  }
  // Takes two locks one after the other, not nested. The fallback comes back for an unknown set,
  // an unknown name and a value of another type.
  int64_t GetNumber(uint32_t id, const char *name, int64_t fallback) {
    PeerSet *set = Find(id);
    if (!set) return fallback;
    std::shared_lock hold(set->lock);
    // A string_view is enough to search by, so no std::string is built for a read.
    auto value = set->values.find(absl::string_view(name));
    const int64_t *number = value == set->values.end() ? nullptr : std::get_if<int64_t>(&value->second);
    return number ? *number : fallback;
  }
  // The id must belong to a set that is already there, as there is no fallback for writing.
  void SetNumber(uint32_t id, const char *name, int64_t number) {
    PeerSet *set = Find(id);
    std::unique_lock hold(set->lock);
    set->values.insert_or_assign(std::string(name), Value(number));
  }
};

static void CompareProperties() {
  PeerSets peer;
  std::vector<VYR_PropertiesID> sets;
  std::vector<std::string> names;
  for (int i = 0; i < 20; ++i) names.push_back("VYR.window.create.value" + std::to_string(i));
  for (int i = 0; i < 100; ++i) {
    sets.push_back(VYR_CreateProperties());
    // Goes to the map without its lock, as no other thread uses it yet.
    peer.sets[sets.back()] = std::make_unique<PeerSet>();
    for (const std::string &name : names) {
      VYR_SetNumberProperty(sets.back(), name.c_str(), i);
      peer.SetNumber(sets.back(), name.c_str(), i);
    }
  }
  // A counter for each side, so that both walk through the same order of sets and names.
  unsigned a = 0, b = 0;
  auto set = [&](unsigned i) { return sets[i % 100]; };
  // As 20 divides 100, a set is asked for one and the same name each time: 123 and 223 both lead
  // to set 23 and name 3.
  auto name = [&](unsigned i) { return names[i % 20].c_str(); };
  auto read = [&](unsigned i) { Use(VYR_GetNumberProperty(set(i), name(i), 0)); };
  auto peer_read = [&](unsigned i) { Use(peer.GetNumber(set(i), name(i), 0)); };
  Compare(
      "read a number property", [&] { read(++a); }, "flat_hash_map", [&] { peer_read(++b); });
  Compare("400,000 of them on four threads", OnFourThreads(read), "flat_hash_map", OnFourThreads(peer_read));
  Compare(
      "ask for one that is not there", [&] { Use(VYR_GetNumberProperty(set(++a), "VYR.window.other", 0)); },
      "flat_hash_map", [&] { Use(peer.GetNumber(set(++b), "VYR.window.other", 0)); });
  // The counter is raised in a step of its own, since the order in which arguments are evaluated
  // is not fixed.
  Compare(
      "change a number property", [&] { ++a, VYR_SetNumberProperty(set(a), name(a), a); }, "flat_hash_map",
      [&] { ++b, peer.SetNumber(set(b), name(b), b); });
}

static int Nothing(void *) { return 0; }

// Every function that takes a handle asks the registry for it first.
static void CompareHandles() {
  std::vector<VYR_Thread *> threads;
  std::shared_mutex lock;
  absl::flat_hash_map<const void *, int> peer;
  for (int i = 0; i < 100; ++i) {
    threads.push_back(VYR_CreateThread(Nothing, nullptr, nullptr));
    peer[threads.back()] = VYR_THREAD_COMPLETE;
  }
  unsigned a = 0, b = 0;
  auto check = [&](unsigned i) { Use(VYR_GetThreadState(threads[i % 100])); };
  auto peer_check = [&](unsigned i) {
    std::shared_lock hold(lock);
    // Each handle was entered above, so find does not come to the end of the map.
    Use(peer.find(threads[i % 100])->second);
  };
  Compare(
      "check a handle and read its state", [&] { check(++a); }, "flat_hash_map", [&] { peer_check(++b); });
  Compare("400,000 of them on four threads", OnFourThreads(check), "flat_hash_map", OnFourThreads(peer_check));
  // The threads are waited for only after the last measurement, so that their handles are still
  // live while they are checked.
  for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
}

int main() {
  CompareProperties();
  CompareHandles();
}
