// The clock, delays and timers, as applications use them.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <mutex>
#include <vector>

// Measures the clock, the delays and the timers against each other. Callbacks run on another
// thread than the test, so they leave their results in a Log with a lock or in atomics, which the
// test polls. What a callback points to must last until it has run. Delays are held to lower
// bounds only, since a busy machine can stretch them.
static constexpr uint64_t kMillisecond = 1'000'000;

TEST(Clock, RunsInAllUnitsAlike) {
  struct Moment {
    // Members are initialised in this order, so both readings of the ticks lie between the two of
    // the counter.
    uint64_t before = VYR_GetPerformanceCounter(), ms = VYR_GetTicks(), ns = VYR_GetTicksNS(),
             after = VYR_GetPerformanceCounter();
  };
  const Moment start;
  VYR_Delay(50);
  const Moment end;
  const double counts_in_ms = VYR_GetPerformanceFrequency() / 1e3;
  // The shortest span runs from the end of the first reading to the start of the second, the
  // longest from start to end. The ticks must have measured something in between.
  const double least = (end.before - start.after) / counts_in_ms, most = (end.after - start.before) / counts_in_ms;
  EXPECT_GE(least, 50);
  for (double passed : {double(end.ms - start.ms), (end.ns - start.ns) / 1e6}) {
    // Ticks are whole milliseconds, so their difference can be wrong by nearly 1 in both
    // directions.
    EXPECT_GT(passed, least - 1.1);
    EXPECT_LT(passed, most + 1.1);
  }
}

TEST(Delay, LastsAsLongAsAsked) {
  VYR_Delay(0);
  // The last two are no whole milliseconds: a delay that rounded 2.5 down to 2 would end too
  // early.
  for (uint64_t wanted : {uint64_t{1}, uint64_t{2'500'000}, uint64_t{12'345'678}}) {
    uint64_t start = VYR_GetTicksNS();
    VYR_DelayNS(wanted);
    EXPECT_GE(VYR_GetTicksNS() - start, wanted);
    start = VYR_GetTicksNS();
    VYR_DelayPrecise(wanted);
    EXPECT_GE(VYR_GetTicksNS() - start, wanted);
  }
}

namespace {
struct Log {
  std::mutex lock;
  std::vector<int> entries;
  void Add(int entry) {
    std::lock_guard guard(lock);
    entries.push_back(entry);
  }
  // Polls until there are enough entries and gives a copy. After 20,000 rounds of a millisecond or
  // more it gives an empty list, so a lost callback fails the comparison instead of hanging the
  // test. The lock is released before each delay, so callbacks can add meanwhile.
  std::vector<int> Wait(size_t count) {
    for (int i = 0; i < 20000; ++i, VYR_Delay(1)) {
      std::lock_guard guard(lock);
      if (entries.size() >= count) return entries;
    }
    return {};
  }
};
struct Entry {
  Log *log;
  int number;
};
// Returning 0 ends the timer after this one call.
uint64_t Note(void *userdata, VYR_TimerID, uint64_t) {
  auto *entry = static_cast<Entry *>(userdata);
  entry->log->Add(entry->number);
  return 0;
}

// Until the timers whose callbacks have run have ended, too.
void LetTimersEnd() {
  Log log;
  Entry entry{&log, 0};
  VYR_AddTimerNS(1, Note, &entry);
  // log and entry are local, so the function may not return before the callback has used them.
  log.Wait(1);
}
}  // namespace

TEST(Timer, CallsBackInTheOrderOfTime) {
  struct Timers {
    Log log;
    Entry entries[4] = {{&log, 0}, {&log, 1}, {&log, 2}, {&log, 3}};
    VYR_TimerID ids[4] = {};
  } timers;
  // On the timers' own thread, so that none runs before all are there; and again when something held it up.
  auto add = [](void *userdata, VYR_TimerID, uint64_t) -> uint64_t {
    // In milliseconds, by entry: 1 is due first, then 0, 2 and 3. Entry 0 is removed before its
    // time, which leaves 1, 2, 3.
    constexpr uint64_t kDue[] = {30, 10, 40, 60};
    auto &[log, entries, ids] = *static_cast<Timers *>(userdata);
    uint64_t start;
    do {
      // In the first round the ids are 0 and there is nothing to remove; later rounds take away
      // the timers of the one before.
      for (VYR_TimerID id : ids) VYR_RemoveTimer(id);
      start = VYR_GetTicksNS();
      // Added from the last to the first, so the order of adding isn't that of time. Due times are
      // at least 10 ms apart, so up to 5 ms spent on adding can't swap two of them.
      for (int i = 3; i >= 0; --i) ids[i] = VYR_AddTimerNS(kDue[i] * kMillisecond, Note, &entries[i]);
    } while (VYR_GetTicksNS() - start > 5 * kMillisecond);
    EXPECT_TRUE(VYR_RemoveTimer(ids[0]));
    return 0;
  };
  VYR_AddTimerNS(1, add, &timers);
  EXPECT_EQ(timers.log.Wait(3), (std::vector{1, 2, 3}));
  LetTimersEnd();
  EXPECT_FALSE(VYR_RemoveTimer(timers.ids[3]));
  EXPECT_STREQ(VYR_GetError(), "Timer not found");
  EXPECT_FALSE(VYR_RemoveTimer(timers.ids[0]));
  EXPECT_FALSE(VYR_RemoveTimer(0));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'id' is invalid");
  EXPECT_EQ(VYR_AddTimer(1, nullptr, nullptr), 0u);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'callback' is invalid");
}

TEST(Timer, RepeatsWithTheIntervalThatItsCallbackReturns) {
  static std::atomic<int> calls;
  static std::atomic<uint32_t> seen[3];
  calls = 0;
  uint64_t start = VYR_GetTicks();
  VYR_TimerID timer = VYR_AddTimer(
      10,
      [](void *, VYR_TimerID, uint32_t interval) -> uint32_t {
        // calls is still the index of this call here, and grows in the next line. The intervals
        // are 10, 20 and 40, and the third call ends the timer with 0.
        seen[calls] = interval;
        return ++calls < 3 ? interval * 2 : 0;
      },
      nullptr);
  while (calls < 3) VYR_Delay(1);
  // The intervals add up to 70; whole milliseconds can make the difference one shorter.
  EXPECT_GE(VYR_GetTicks() - start, 69u);
  EXPECT_EQ(seen[0], 10u);
  EXPECT_EQ(seen[1], 20u);
  EXPECT_EQ(seen[2], 40u);
  LetTimersEnd();
  EXPECT_FALSE(VYR_RemoveTimer(timer));
}

TEST(Timer, CallbacksMayRemoveTheirOwnTimerAndAddOthers) {
  static std::atomic<int> calls, others;
  calls = others = 0;
  VYR_AddTimer(
      1,
      [](void *, VYR_TimerID timer, uint32_t) -> uint32_t {
        ++calls;
        // Removal succeeds although the callback is running, and it outweighs the 1 returned
        // below, which would otherwise ask for another call.
        EXPECT_TRUE(VYR_RemoveTimer(timer));
        VYR_AddTimer(
            1, [](void *, VYR_TimerID, uint32_t) -> uint32_t { return ++others, 0; }, nullptr);
        return 1;
      },
      nullptr);
  while (!others) VYR_Delay(1);
  // Time enough for a second call to show up if the removed timer went on.
  VYR_Delay(20);
  EXPECT_EQ(calls, 1);
}

// The time of the longest intervals once wrapped around, and the timer ran at once.
TEST(Timer, WaitsForEverWhenAskedTo) {
  Log log;
  Entry entry{&log, 1}, soon{&log, 2};
  VYR_TimerID timer = VYR_AddTimerNS(UINT64_MAX, Note, &entry);
  VYR_AddTimerNS(5 * kMillisecond, Note, &soon);
  EXPECT_EQ(log.Wait(1), std::vector{2});
  VYR_Delay(20);
  // Succeeds only if the timer is still waiting. It also has to go before the test ends, because
  // it points to local variables.
  EXPECT_TRUE(VYR_RemoveTimer(timer));
  EXPECT_EQ(log.Wait(1), std::vector{2});
}

TEST(Timer, KeepsThousandsInOrder) {
  constexpr int kCount = 10000;
  Log log;
  std::vector<Entry> entries;
  std::vector<VYR_TimerID> removed;
  // 7919 and 10,000 have no common factor, so each number from 0 to 9999 comes once, but
  // scattered: 0, 7919, 5838 and so on. The vector is full before the first timer is added, so the
  // pointers into it stay valid.
  for (int i = 0; i < kCount; ++i) entries.push_back({&log, i * 7919 % kCount});
  uint64_t start = VYR_GetTicksNS(), base = 3000 * kMillisecond;
  for (Entry &entry : entries) {
    // Due at even steps from now on, whatever the time that adding takes.
    uint64_t due = start + base + entry.number * uint64_t{10'000};
    // Number 0 is due 3 seconds after start and number 9999 about 100 ms later, which leaves those
    // 3 seconds for adding and removing.
    VYR_TimerID timer = VYR_AddTimerNS(due - VYR_GetTicksNS(), Note, &entry);
    ASSERT_TRUE(timer) << VYR_GetError();
    if (entry.number % 2) removed.push_back(timer);
  }
  for (VYR_TimerID timer : removed) ASSERT_TRUE(VYR_RemoveTimer(timer));
  EXPECT_LT(VYR_GetTicksNS() - start, base) << "adding and removing crawls";
  std::vector<int> order = log.Wait(kCount / 2);
  // Waiting in vain gives an empty list, which must not pass as one in order.
  ASSERT_EQ(order.size(), size_t{kCount / 2});
  int early = 0;
  // Counts neighbours in the wrong order; fewer than 500 among the 5000 entries are accepted.
  for (size_t i = 1; i < order.size(); ++i) early += order[i] < order[i - 1];
  EXPECT_LT(early, kCount / 20);  // some: the clock goes on between reading it and adding
}

TEST(Timer, RemovalRacesWithTheEnd) {
  static std::atomic<int> ended;
  ended = 0;
  int removed = 0;
  constexpr int kCount = 3000;
  for (int i = 0; i < kCount; ++i) {
    auto end = [](void *, VYR_TimerID, uint64_t) -> uint64_t { return ++ended, 0; };
    // Timers run after 0 to 49 microseconds, and two thirds of the removals wait 0 to 39. The two
    // cycles shift against each other, so removals come before, during and after the callback.
    VYR_TimerID timer = VYR_AddTimerNS(i % 50 * 1000, end, nullptr);
    if (i % 3) VYR_DelayPrecise(i % 40 * 1000);
    removed += VYR_RemoveTimer(timer);
  }
  // Lets callbacks that are still under way count themselves.
  VYR_Delay(20);
  EXPECT_GE(ended + removed, kCount);  // a timer removed during its last callback counts twice
}
