// input.device: it only has to be there so far. Any thread.
#include <proto/exec.h>

inline namespace morphos {
namespace {
struct InputDevice : Device {
  InputDevice() : Device("input.device") {}
  void Begin(IORequest *request) override { FinishIO(request, IOERR_NOCMD); }
};
}  // namespace

static InputDevice &input = *new InputDevice;  // never destroyed
}  // namespace morphos
