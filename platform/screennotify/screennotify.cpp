// The Workbench screen closes and opens, and those who want to know are told. Any task.
#include <control_workbench.h>
#include <proto/screennotify.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/exec/inside.h"
#include "platform/intuition/inside.h"

inline namespace morphos {
struct WorkbenchClient {
  MsgPort *port;
  int8_t priority;
  int on_its_way = 0;  // messages to it
};

namespace {
struct Notification : ScreenNotifyMessage {
  WorkbenchClient *client;
};

std::mutex lock;  // guards the clients; not held while one is asked
const bool forks_hold = HoldInForks<lock>(kBehindPixels);
auto &clients = *new std::vector<WorkbenchClient *>;
auto &openings = *new MsgPort;  // where the news of an opening comes back, for which nobody waits

bool Send(WorkbenchClient *client, Notification *news) {
  std::lock_guard guard(lock);
  if (std::find(clients.begin(), clients.end(), client) == clients.end()) return false;  // it has left meanwhile
  ++client->on_its_way;
  news->client = client;
  PutMsg(client->port, news);
  return true;
}

void CollectOpenings() {  // with the lock
  while (auto *back = static_cast<Notification *>(GetMsg(&openings))) {
    --back->client->on_its_way;
    delete back;
  }
}

void TellOfOpening(WorkbenchClient *client) {
  auto *news = new Notification;
  news->value = 1;
  news->reply_port = &openings;
  if (!Send(client, news)) delete news;
}

void AskToLeave(WorkbenchClient *client) {
  constexpr int8_t kSingleSignal = 4;  // the system's, for short waits
  MsgPort answer;
  answer.signal = kSingleSignal;
  answer.task = FindTask(nullptr);
  Notification news;
  news.reply_port = &answer;
  if (!Send(client, &news)) return;
  WaitPort(&answer);
  GetMsg(&answer);
  std::lock_guard guard(lock);
  --client->on_its_way;
}

void Tell(void (*tell)(WorkbenchClient *)) {
  std::vector<WorkbenchClient *> told;
  {
    std::lock_guard guard(lock);
    told = clients;
  }
  for (auto *client : told) tell(client);
}

void Close() {
  Tell(AskToLeave);
  if (!CloseWorkbenchScreen()) Tell(TellOfOpening);  // it stays, so they may come back
}
void Open() {
  if (OpenWorkbenchScreen()) Tell(TellOfOpening);
}

std::deque<void (*)()> &jobs = *new std::deque<void (*)()>;  // guarded by lock, as working
bool working = false;
auto &finished = *new std::condition_variable;

void Work() {
  std::unique_lock guard(lock);
  while (!jobs.empty()) {
    auto *job = jobs.front();
    jobs.pop_front();
    guard.unlock();
    job();
    guard.lock();
  }
  working = false;
  finished.notify_all();
}

void Add(void (*job)()) {
  std::lock_guard guard(lock);
  jobs.push_back(job);
  if (!working) working = StartThread(Work);  // else the next one starts it
}
}  // namespace

void CloseWorkbench() { Add(Close); }
void OpenWorkbench() { Add(Open); }
void WaitForWorkbench() {
  std::unique_lock guard(lock);
  finished.wait(guard, [] { return !working; });
}

WorkbenchClient *AddWorkbenchClient(MsgPort *port, int8_t priority) {
  if (!port || Fails("AddWorkbenchClient")) return nullptr;
  std::lock_guard guard(lock);
  auto *client = new WorkbenchClient{port, priority};
  auto later = std::find_if(clients.begin(), clients.end(), [&](auto *other) { return other->priority < priority; });
  clients.insert(later, client);
  return client;
}

bool RemWorkbenchClient(WorkbenchClient *client) {
  std::lock_guard guard(lock);
  CollectOpenings();
  if (client->on_its_way || Fails("RemWorkbenchClient")) return false;
  std::erase(clients, client);
  delete client;
  return true;
}
}  // namespace morphos
