// Many looping tracks in one mix, beside another mixer that also renders without a device; and what a start costs.
// peer: openal
// uses: vyr3_mixer
#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

#include <cmath>
#include <string>

#include "bench.h"

namespace {

constexpr int kTracks = 64, kFrames = 1024, kRate = 48000;
// The 88200 floats of sound are 44100 frames in stereo or 88200 in mono. output takes one block of
// 1024 stereo frames, which is 1024 * 2 * 4 = 8192 bytes.
float sound[2 * 44100], output[2 * kFrames];

MIX_Mixer *CreateMixer() {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  return MIX_CreateMixer(&spec);
}

// Sounds of one channel stand to the right, in front.
void PlayTracks(MIX_Mixer *mixer, int channels, int rate) {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, channels, rate};
  const MIX_Point3D place = {1, 0, -1};
  MIX_Audio *audio = MIX_LoadRawAudio(mixer, sound, sizeof sound, &spec);
  VYR_PropertiesID options = VYR_CreateProperties();
  // -1 loops without end, so that no track falls silent during a measurement.
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_LOOPS_NUMBER, -1);
  for (int i = 0; i < kTracks; ++i) {
    MIX_Track *track = MIX_CreateTrack(mixer);
    MIX_SetTrackAudio(track, audio);
    if (channels == 1) MIX_SetTrack3DPosition(track, &place);
    MIX_PlayTrack(track, options);
  }
  VYR_DestroyProperties(options);
  MIX_DestroyAudio(audio);
}

// The quality of its sinc filter with 12 points comes nearest to ours.
void PlaySources(int channels, int rate) {
  // Needs a current context. The names are not kept, as the sources live on in that context until
  // CompareMixes destroys it.
  ALuint buffer, sources[kTracks];
  alGenBuffers(1, &buffer);
  alBufferData(buffer, channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32, sound, sizeof sound, rate);
  alGenSources(kTracks, sources);
  for (ALuint source : sources) {
    alSourcei(source, AL_BUFFER, ALint(buffer));
    alSourcei(source, AL_LOOPING, 1);
    // A mono source gets the same place as the tracks in PlayTracks. A stereo one goes straight to
    // the two output channels, without being placed.
    if (channels == 1)
      alSource3f(source, AL_POSITION, 1, 0, -1);
    else
      alSourcei(source, AL_DIRECT_CHANNELS_SOFT, 1);
    // The number is an index into OpenAL's own list of resamplers, so it means this filter only as
    // long as that list keeps its order.
    alSourcei(source, AL_SOURCE_RESAMPLER_SOFT, 3);
    alSourcePlay(source);
  }
}

void CompareMixes(int channels, int rate) {
  // Pairs of attribute and value, ended by a single 0. They ask for the format of CreateMixer,
  // stereo floats at 48000, and turn off HRTF and the limiter, which would add work of their own.
  const ALCint format[] = {ALC_FORMAT_CHANNELS_SOFT,
                           ALC_STEREO_SOFT,
                           ALC_FORMAT_TYPE_SOFT,
                           ALC_FLOAT_SOFT,
                           ALC_FREQUENCY,
                           kRate,
                           ALC_HRTF_SOFT,
                           0,
                           ALC_OUTPUT_LIMITER_SOFT,
                           0,
                           0};
  ALCdevice *device = alcLoopbackOpenDeviceSOFT(nullptr);
  ALCcontext *context = alcCreateContext(device, format);
  alcMakeContextCurrent(context);
  PlaySources(channels, rate);
  MIX_Mixer *mixer = CreateMixer();
  PlayTracks(mixer, channels, rate);
  const char *kind = channels == 1 ? " placed tracks of " : " stereo tracks of ";
  // MIX_Generate counts in bytes and alcRenderSamplesSOFT in frames: 8192 bytes are the same 1024
  // frames, about 21 ms of sound.
  Compare((std::to_string(kTracks) + kind + std::to_string(rate)).c_str(),
          [&] { Use(MIX_Generate(mixer, output, sizeof output)); }, "openal",
          [&] { alcRenderSamplesSOFT(device, output, kFrames); });
  MIX_DestroyMixer(mixer);
  // The context must be let go before it is destroyed, and the device closes only once no context
  // is left on it.
  alcMakeContextCurrent(nullptr);
  alcDestroyContext(context);
  alcCloseDevice(device);
}

template <class Work>
void Print(const char *name, Work work) {
  std::printf("%-36s %12.1f ns\n", name, TimeCalls(work, CallsForARound(work)));
}

}  // namespace

int main() {
  // So quiet that 64 copies at the same point add up to .32, well below the full scale of 1.
  for (size_t i = 0; i < std::size(sound); ++i) sound[i] = .005f * sinf(float(i) * .05f);
  MIX_Init();
  for (int channels : {2, 1})
    for (int rate : {kRate, 44100}) CompareMixes(channels, rate);

  MIX_Mixer *mixer = CreateMixer();
  PlayTracks(mixer, 2, kRate);
  MIX_Track *track = MIX_CreateTrack(mixer);
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  MIX_SetTrackAudio(track, MIX_LoadRawAudio(mixer, sound, sizeof sound, &spec));
  // Starts the same track again and again, while the 64 others are playing. Its sound was loaded
  // before, outside of the measured time.
  Print("start a track", [&] { MIX_PlayTrack(track, 0); });
  // Silences the looping tracks too, so that the next figure holds only the walk over idle ones.
  MIX_StopAllTracks(mixer, 0);
  for (int i = 0; i < 10000; ++i) MIX_CreateTrack(mixer);
  Print("a mix of 10000 idle tracks", [&] { MIX_Generate(mixer, output, sizeof output); });
  MIX_Quit();
}
