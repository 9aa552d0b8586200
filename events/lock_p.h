// Holds a semaphore of the system while in scope. It is recursive for its owner.
#pragma once
#include <proto/exec.h>

class SemaphoreLock {
 public:
  explicit SemaphoreLock(SignalSemaphore *semaphore) : semaphore_(semaphore) { ObtainSemaphore(semaphore); }
  ~SemaphoreLock() { ReleaseSemaphore(semaphore_); }
  SemaphoreLock(const SemaphoreLock &) = delete;

 private:
  SignalSemaphore *semaphore_;
};
