// Message boxes that nothing can show.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

TEST(MessageBoxes, TellWhyTheyCannotBeShown) {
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
  EXPECT_EQ(button, -1);
  EXPECT_FALSE(VYR_ShowMessageBox(nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'messageboxdata' is invalid");
  VYR_Quit();
  VYR_ResetHints();
}
