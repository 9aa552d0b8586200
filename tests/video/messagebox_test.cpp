// Message boxes before and while video runs.
#include <control_intuition.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

// Shows message boxes without video, where a hook or nobody answers the system's requester, and
// with a driver that has no boxes. The fixture ends the library and drops the hints after each
// test, while a hook is taken away by the test that set it.
class MessageBoxes : public testing::Test {
 protected:
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
};

TEST_F(MessageBoxes, NeedNoVideo) {
  static morphos::ShownRequester shown;
  morphos::OnRequester(
      [](void *, const morphos::ShownRequester &requester) {
        shown = requester;
        // Requesters number their buttons from 1, so this presses "Save", whose ID is 30.
        return 1;
      },
      nullptr);
  const VYR_MessageBoxButtonData buttons[] = {{0, 30, "Save"}, {0, 40, "Throw away"}};
  const VYR_MessageBoxData data = {VYR_MESSAGEBOX_WARNING, nullptr, "Editor", "Save 100% of it?", 2, buttons, nullptr};
  int button = 0;
  EXPECT_TRUE(VYR_ShowMessageBox(&data, &button)) << VYR_GetError();
  EXPECT_EQ(button, 30);
  EXPECT_EQ(shown.title, "Editor");
  EXPECT_EQ(shown.text, "Save 100% of it?");
  EXPECT_EQ(shown.buttons.size(), 2u);
  // The box must not leave any subsystem running.
  EXPECT_EQ(VYR_WasInit(0), 0u);
  morphos::OnRequester(nullptr, nullptr);
}

// Without a desktop, or when the user closes it, the last button once counted as pressed.
TEST_F(MessageBoxes, AreLeftWithTheEscapeButton) {
  const VYR_MessageBoxButtonData buttons[] = {{VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 30, "Keep"}, {0, 40, "Delete"}};
  const VYR_MessageBoxData data = {VYR_MESSAGEBOX_WARNING, nullptr, "Editor", "Delete it?", 2, buttons, nullptr};
  int button = 0;
  // No hook is set, so nobody presses anything, and the escape button's 30 comes back instead of
  // the last one's 40.
  EXPECT_TRUE(VYR_ShowMessageBox(&data, &button)) << VYR_GetError();
  EXPECT_EQ(button, 30);
}

TEST_F(MessageBoxes, TellWhyTheyCannotBeShown) {
  VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
  for (bool video : {false, true}) {
    if (video) ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    EXPECT_FALSE(VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, "title", "message", nullptr));
    EXPECT_STREQ(VYR_GetError(), "No message system available");
  }
  VYR_MessageBoxData data = {};
  data.numbuttons = -1;
  int button = 5;
  EXPECT_FALSE(VYR_ShowMessageBox(&data, &button));
  EXPECT_STREQ(VYR_GetError(), "Invalid number of buttons");
  // The ID is reset on failure too, so the old 5 can't pass for an answer.
  EXPECT_EQ(button, -1);
  EXPECT_FALSE(VYR_ShowMessageBox(nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'messageboxdata' is invalid");
}
