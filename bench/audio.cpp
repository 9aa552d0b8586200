// Streams that change rate, type and channels, and mixing, beside the usual libraries.
// peer: samplerate
// peer: soxr
// peer: sndfile
// peer: libswresample
// peer: libavutil
// peer: volk
extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}
#include <samplerate.h>
#include <sndfile.h>
#include <soxr.h>
#include <volk/volk.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <string>

#include "bench.h"

namespace {

// Times audio streams that resample, change channels or sample type, and mix, each beside a
// library that does similar work, and measures how much noise resampling adds to a tone. main
// first fills input and shorts, which feed the streams, and the results go to the shared output.
// Streams and converters keep their state between calls, so a timed call handles one buffer out of
// a running signal. LoadFiles and CompareQuality make their own data, because they need ten
// seconds of sound in a file and a pure tone.
constexpr int kFrames = 1024;
// Room for 8 channels, and in output for twice the frames, because a higher rate gives more: 1024
// frames at 44100 become about 1115 at 48000.
float input[kFrames * 8], output[kFrames * 8 * 2];
int16_t shorts[kFrames * 8];

// One buffer of the input goes through a stream.
struct Stream {
  VYR_AudioStream *stream;
  int frame_size;
  Stream(VYR_AudioSpec from, VYR_AudioSpec to)
      : stream(VYR_CreateAudioStream(&from, &to)), frame_size(VYR_AUDIO_FRAMESIZE(from)) {}
  // The stream may go on using the data after the call, so it must be memory that stays, like the
  // static buffers here. A Stream can be handed to Compare as the work itself, and then plays
  // input.
  void operator()(const void *data = input) const {
    VYR_PutAudioStreamDataNoCopy(stream, data, kFrames * frame_size, nullptr, nullptr);
    Use(VYR_GetAudioStreamData(stream, output, sizeof output));
  }
};

SwrContext *MakeConverter(int from_channels, int from_rate, int to_channels, int to_rate) {
  AVChannelLayout from, to;
  av_channel_layout_default(&from, from_channels);
  av_channel_layout_default(&to, to_channels);
  SwrContext *converter = nullptr;
  // With a null converter this allocates one. AV_SAMPLE_FMT_FLT is interleaved, so RunConverter
  // passes a single pointer a side for all channels.
  swr_alloc_set_opts2(&converter, &to, AV_SAMPLE_FMT_FLT, to_rate, &from, AV_SAMPLE_FMT_FLT, from_rate, 0, nullptr);
  swr_init(converter);
  return converter;
}
void RunConverter(SwrContext *converter) {
  auto *in = reinterpret_cast<const uint8_t *>(input);
  auto *out = reinterpret_cast<uint8_t *>(output);
  Use(swr_convert(converter, &out, kFrames * 2, &in, kFrames));
}

void Resample(int channels, int from, int to) {
  const Stream ours({VYR_AUDIO_F32, channels, from}, {VYR_AUDIO_F32, channels, to});
  const std::string name =
      std::to_string(from) + " > " + std::to_string(to) + ", " + std::to_string(channels) + " channels";
  for (int kind : {SRC_LINEAR, SRC_SINC_FASTEST}) {
    int error;
    SRC_STATE *state = src_new(kind, channels, &error);
    // The zero before the ratio says that more input follows, so the state carries on from call to
    // call. Room is counted in frames, not samples.
    SRC_DATA data = {input, output, kFrames, kFrames * 2, 0, 0, 0, double(to) / from};
    Compare(name.c_str(), ours, kind == SRC_LINEAR ? "samplerate linear" : "samplerate sinc",
            [&] { Use(src_process(state, &data)); });
    src_delete(state);
  }
  soxr_quality_spec_t quality = soxr_quality_spec(SOXR_LQ, 0);
  // Without an io specification soxr takes and gives interleaved 32 bit floats, which is what
  // input and output hold.
  soxr_t soxr = soxr_create(from, to, unsigned(channels), nullptr, nullptr, &quality, nullptr);
  Compare(name.c_str(), ours, "soxr, low quality", [&] {
    size_t used, made;
    Use(soxr_process(soxr, input, kFrames, &used, output, kFrames * 2, &made));
  });
  soxr_delete(soxr);
  SwrContext *converter = MakeConverter(channels, from, channels, to);
  Compare(name.c_str(), ours, "swresample", [&] { RunConverter(converter); });
  swr_free(&converter);
}

// The share of one core that a device needs for its streams.
void MixManyStreams() {
  constexpr int kStreams = 64;
  std::vector<Stream> streams;
  for (int i = 0; i < kStreams; ++i) streams.push_back(Stream({VYR_AUDIO_S16, 2, 44100}, {VYR_AUDIO_F32, 2, 48000}));
  static float mixed[kFrames * 2], got[kFrames * 2];
  auto buffer = [&] {
    std::fill(std::begin(mixed), std::end(mixed), 0.f);
    for (const Stream &stream : streams) {
      // 1024 frames at 48000 need 1024 * 44100 / 48000 = 940.8 frames at 44100, so 941 go in, of 4
      // bytes each.
      VYR_PutAudioStreamData(stream.stream, shorts, 941 * 4);
      // A stream may give less than a full buffer, so only the length it reports is mixed.
      int length = VYR_GetAudioStreamData(stream.stream, got, sizeof got);
      VYR_MixAudio(reinterpret_cast<uint8_t *>(mixed), reinterpret_cast<uint8_t *>(got), VYR_AUDIO_F32,
                   uint32_t(length), 1);
    }
  };
  const double time = TimeCalls(buffer, 1000);
  // A buffer lasts 1024 / 48000 s, about 21.3 ms, and time is in nanoseconds: 213333 ns for a
  // buffer would be 1 %.
  std::printf("%d streams into one device: %.2f %% of a core\n", kStreams, time / (1e9 * kFrames / 48000) * 100);
}

// What is left of a converted tone beside the tone itself, in dB.
double Noise(const float *samples, int count, double frequency, double rate) {
  // A tenth at each end is left out, because a resampler's start and end differ from the steady
  // tone.
  const int first = count / 10, last = count - first;
  const double step = 2 * std::numbers::pi * frequency / rate;
  double ss = 0, cc = 0, sc = 0, ys = 0, yc = 0, noise = 0, tone = 0;
  for (int i = first; i < last; ++i) {
    const double s = sin(step * i), c = cos(step * i);
    ss += s * s, cc += c * c, sc += s * c, ys += samples[i] * s, yc += samples[i] * c;
  }
  // Least squares: the a and b with which a * sin + b * cos comes closest to the samples, from two
  // equations in two unknowns. A change of volume or a delay therefore doesn't count as noise,
  // only what no sine of this frequency explains.
  const double a = (ys * cc - yc * sc) / (ss * cc - sc * sc), b = (yc * ss - ys * sc) / (ss * cc - sc * sc);
  for (int i = first; i < last; ++i) {
    const double model = a * sin(step * i) + b * cos(step * i);
    noise += (samples[i] - model) * (samples[i] - model), tone += model * model;
  }
  // A ratio of powers, hence 10 and not 20: noise with a millionth of the tone's power gives -60.
  return 10 * log10(noise / tone);
}

void CompareQuality(double frequency) {
  constexpr int kFrom = 44100, kTo = 48000;
  // Two seconds of one channel, and a little more room than the 96000 frames expected at the new
  // rate.
  std::vector<float> in(kFrom * 2), out(kTo * 2 + 100);
  for (size_t i = 0; i < in.size(); ++i) in[i] = float(.9 * sin(2 * std::numbers::pi * frequency * double(i) / kFrom));
  const VYR_AudioSpec from = {VYR_AUDIO_F32, 1, kFrom}, to = {VYR_AUDIO_F32, 1, kTo};
  uint8_t *converted;
  int length;
  if (!VYR_ConvertAudioSamples(&from, reinterpret_cast<uint8_t *>(in.data()), int(in.size() * 4), &to, &converted,
                               &length))
    return;
  std::printf("%.0f Hz, 44100 > 48000, distortion and noise: %.1f dB", frequency,
              Noise(reinterpret_cast<float *>(converted), length / 4, frequency, kTo));
  VYR_FreeMemory(converted);
  for (int kind : {SRC_LINEAR, SRC_SINC_FASTEST}) {
    // Here the whole signal is passed at once, so the flag for the end of the input is 1, and
    // output_frames_gen tells how much of out is valid.
    SRC_DATA data = {in.data(), out.data(), long(in.size()), long(out.size()), 0, 0, 1, double(kTo) / kFrom};
    src_simple(&data, kind, 1);
    std::printf("; samplerate %s %.1f", kind == SRC_LINEAR ? "linear" : "sinc",
                Noise(out.data(), int(data.output_frames_gen), frequency, kTo));
  }
  std::puts("");
}

void LoadFiles() {
  const std::string path = "/tmp/vyr3_bench_" + std::to_string(uintptr_t(input)) + ".wav";
  constexpr int kLength = 441000;
  std::vector<int16_t> samples(kLength * 2);
  // The two sines add up to 18000 at most, which fits 16 bits.
  for (int i = 0; i < kLength * 2; ++i) samples[i] = int16_t(9000 * sin(i * .01) + 9000 * sin(i * .0371));
  const struct {
    const char *name;
    int format;
  } kinds[] = {{"16 bits", SF_FORMAT_PCM_16},
               {"24 bits", SF_FORMAT_PCM_24},
               {"mu-law", SF_FORMAT_ULAW},
               {"IMA ADPCM", SF_FORMAT_IMA_ADPCM},
               {"Microsoft ADPCM", SF_FORMAT_MS_ADPCM}};
  for (const auto &kind : kinds) {
    SF_INFO info = {.samplerate = 44100, .channels = 2, .format = SF_FORMAT_WAV | kind.format};
    SNDFILE *file = sf_open(path.c_str(), SFM_WRITE, &info);
    // Counts frames, not samples: 441000 pairs are 10 s at 44100.
    sf_writef_short(file, samples.data(), kLength);
    sf_close(file);
    Compare((std::string("load 10 s, ") + kind.name).c_str(),
            [&] {
              VYR_AudioSpec spec;
              uint8_t *buffer;
              uint32_t length;
              Use(VYR_LoadWAV(path.c_str(), &spec, &buffer, &length));
              VYR_FreeMemory(buffer);
            },
            "sndfile",
            [&] {
              SF_INFO info = {};
              SNDFILE *file = sf_open(path.c_str(), SFM_READ, &info);
              // Wide enough for both ways of reading. Formats other than 24 bits are read as
              // shorts and fill only half of it.
              std::vector<int32_t> all(info.frames * info.channels);
              if (kind.format == SF_FORMAT_PCM_24)
                Use(sf_readf_int(file, all.data(), info.frames));
              else
                Use(sf_readf_short(file, reinterpret_cast<short *>(all.data()), info.frames));
              sf_close(file);
            });
  }
  std::remove(path.c_str());
}

}  // namespace

int main() {
  // One pass fills both: input reaches .9, and shorts the same wave at up to 28800. This must come
  // before the timing.
  for (int i = 0; i < kFrames * 8; ++i) shorts[i] = int16_t(32000 * (input[i] = .9f * sinf(float(i) * .05f)));
  for (int channels : {1, 2, 6}) Resample(channels, 44100, 48000);
  Resample(2, 48000, 44100);

  for (auto [from, to] : {std::pair{1, 2}, {2, 1}, {6, 2}, {2, 6}, {8, 2}}) {
    // The rate is the same on both sides, so only the change of channels is timed.
    const Stream ours({VYR_AUDIO_F32, from, 48000}, {VYR_AUDIO_F32, to, 48000});
    SwrContext *converter = MakeConverter(from, 48000, to, 48000);
    Compare((std::to_string(from) + " > " + std::to_string(to) + " channels").c_str(), ours, "swresample",
            [&] { RunConverter(converter); });
    swr_free(&converter);
  }

  const Stream to_float({VYR_AUDIO_S16, 2, 48000}, {VYR_AUDIO_F32, 2, 48000});
  // The shorts are passed explicitly, because a Stream plays the float input by default. The peer
  // counts samples, 2048 for 1024 frames of two channels.
  Compare(
      "16 bits > float", [&] { to_float(shorts); }, "samplerate",
      [] { src_short_to_float_array(shorts, output, kFrames * 2), Use(output); });
  const Stream to_short({VYR_AUDIO_F32, 2, 48000}, {VYR_AUDIO_S16, 2, 48000});
  Compare("float > 16 bits", to_short, "samplerate",
          [] { src_float_to_short_array(input, reinterpret_cast<short *>(output), kFrames * 2), Use(output); });

  // Both add onto what output already holds, call after call. VYR_MixAudio counts bytes and volk
  // counts floats: kFrames * 8 and kFrames * 2 are the same 2048 floats.
  Compare(
      "mix floats, with volume, clipped",
      [] {
        VYR_MixAudio(reinterpret_cast<uint8_t *>(output), reinterpret_cast<uint8_t *>(input), VYR_AUDIO_F32,
                     kFrames * 8, .5f);
      },
      "volk, neither", [] { volk_32f_x2_add_32f(output, output, input, kFrames * 2); });
  MixManyStreams();
  LoadFiles();
  CompareQuality(997);
  CompareQuality(10000);
}
