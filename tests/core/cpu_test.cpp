// What the processor offers.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

// Checks what the library tells of the processor, with system attributes set to known values and
// features masked by a hint.
struct CPU : testing::Test {
  void TearDown() override {
    for (uint32_t attribute : {SYSTEMINFOTYPE_ALTIVEC, SYSTEMINFOTYPE_CPU_COUNT}) SetSystemAttribute(attribute, -1);
    VYR_Quit();
  }
};

TEST_F(CPU, TheHintTakesFeaturesAway) {
  // The mask is read from left to right and the last match wins: "-altivec,all" gives true. A name
  // without a sign adds, case does not matter, and unknown names such as "alt" change nothing.
  const struct {
    const char *mask;
    bool altivec;
  } cases[] = {{nullptr, true},        {"", true},     {"-altivec", false},      {"-all,+altivec", true},
               {"-all", false},        {"sse2", true}, {"-all,nothing,", false}, {"-Altivec,+all", true},
               {"-all,altivec", true}, {"-alt", true}, {"-altivec,-sse", false}, {"-altivec,all", true}};
  SetSystemAttribute(SYSTEMINFOTYPE_ALTIVEC, 1);
  for (const auto &known : cases) {
    VYR_Quit();
    VYR_SetHint("VYR_CPU_FEATURE_MASK", known.mask);
    EXPECT_EQ(VYR_HasAltiVec(), known.altivec) << (known.mask ? known.mask : "no mask");
    EXPECT_FALSE(VYR_HasSSE2());
    // The alignment stays 16 even where the mask takes AltiVec away.
    EXPECT_EQ(VYR_GetSIMDAlignment(), 16u);
  }
}

TEST_F(CPU, HasSensibleNumbers) {
  SetSystemAttribute(SYSTEMINFOTYPE_CPU_COUNT, 0);
  // At least one core is reported, even if the system says 0.
  EXPECT_EQ(VYR_GetNumLogicalCPUCores(), 1);
  EXPECT_GE(VYR_GetCPUCacheLineSize(), 32);
  EXPECT_GE(VYR_GetSystemPageSize(), 4096);
  EXPECT_GT(VYR_GetSystemRAM(), 64);
}

#ifdef __powerpc__
TEST_F(CPU, ThisProcessorHasAltiVec) { EXPECT_TRUE(VYR_HasAltiVec()); }
#endif
