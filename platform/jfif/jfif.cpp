// jfif.library over libjpeg, as far as this machine has it. Any task; a structure belongs to one at a time.
#include <proto/jfif.h>

#ifdef HAVE_LIBJPEG
#include <cstdio>
#include <jpeglib.h>

#include <new>

namespace {
struct Inside : JpegStruct {
  jpeg_error_mgr errors;
  void *stream;
  JpegTransfer transfer;
  uint8_t buffer[16384];
};
struct Decoder : Inside {
  jpeg_decompress_struct jpeg;
  jpeg_source_mgr source;
};
struct Encoder : Inside {
  jpeg_compress_struct jpeg;
  jpeg_destination_mgr destination;
};
Decoder *DecoderOf(JpegStruct *jpeg) { return static_cast<Decoder *>(jpeg); }
Encoder *EncoderOf(JpegStruct *jpeg) { return static_cast<Encoder *>(jpeg); }
template <class Common>
Inside *InsideOf(Common *jpeg) {
  return static_cast<Inside *>(jpeg->client_data);
}

template <class Coder>
Coder *Prepare(void *stream, JpegTransfer transfer) {
  auto *coder = new (std::nothrow) Coder();
  if (!coder) return nullptr;
  coder->stream = stream;
  coder->transfer = transfer;
  coder->jpeg.err = jpeg_std_error(&coder->errors);
  coder->jpeg.client_data = static_cast<Inside *>(coder);
  coder->errors.error_exit = [](j_common_ptr jpeg) { longjmp(InsideOf(jpeg)->recovery, 1); };
  coder->errors.emit_message = [](j_common_ptr, int) {};
  coder->errors.output_message = [](j_common_ptr) {};
  return coder;
}
// Making the coder allocates, too.
template <class Coder, class Create>
JpegStruct *Make(void *stream, JpegTransfer transfer, Create create) {
  auto *coder = Prepare<Coder>(stream, transfer);
  if (!coder) return nullptr;
  if (setjmp(coder->recovery)) {
    jpeg_destroy(reinterpret_cast<j_common_ptr>(&coder->jpeg));
    delete coder;
    return nullptr;
  }
  create(&coder->jpeg);
  return coder;
}

// A file that ends early gets an end mark: what is missing stays as it was.
boolean Fill(j_decompress_ptr jpeg) {
  Inside *inside = InsideOf(jpeg);
  size_t size = inside->transfer(inside->stream, inside->buffer, sizeof inside->buffer);
  if (!size) {
    inside->buffer[0] = 0xFF, inside->buffer[1] = JPEG_EOI;
    size = 2;
  }
  jpeg->src->next_input_byte = inside->buffer;
  jpeg->src->bytes_in_buffer = size;
  return TRUE;
}
void Skip(j_decompress_ptr jpeg, long count) {
  if (count <= 0) return;
  for (; size_t(count) > jpeg->src->bytes_in_buffer; Fill(jpeg)) count -= long(jpeg->src->bytes_in_buffer);
  jpeg->src->next_input_byte += count;
  jpeg->src->bytes_in_buffer -= size_t(count);
}
JpegStruct *CreateDecoder(void *stream, JpegTransfer read) {
  JpegStruct *made = Make<Decoder>(stream, read, [](j_decompress_ptr jpeg) { jpeg_create_decompress(jpeg); });
  if (!made) return nullptr;
  Decoder *decoder = DecoderOf(made);
  decoder->source = {nullptr, 0, [](j_decompress_ptr) {}, Fill, Skip, jpeg_resync_to_restart, [](j_decompress_ptr) {}};
  decoder->jpeg.src = &decoder->source;
  return made;
}

void Write(j_compress_ptr jpeg, size_t size) {
  Inside *inside = InsideOf(jpeg);
  if (inside->transfer(inside->stream, inside->buffer, size) != size) longjmp(inside->recovery, 1);
  jpeg->dest->next_output_byte = inside->buffer;
  jpeg->dest->free_in_buffer = sizeof inside->buffer;
}
boolean Empty(j_compress_ptr jpeg) {
  Write(jpeg, sizeof InsideOf(jpeg)->buffer);
  return TRUE;
}
void End(j_compress_ptr jpeg) { Write(jpeg, sizeof InsideOf(jpeg)->buffer - jpeg->dest->free_in_buffer); }
JpegStruct *CreateEncoder(void *stream, JpegTransfer write) {
  JpegStruct *made = Make<Encoder>(stream, write, [](j_compress_ptr jpeg) { jpeg_create_compress(jpeg); });
  if (!made) return nullptr;
  Encoder *encoder = EncoderOf(made);
  encoder->destination = {encoder->buffer, sizeof encoder->buffer, [](j_compress_ptr) {}, Empty, End};
  encoder->jpeg.dest = &encoder->destination;
  return made;
}

constexpr JfifFunctions functions = {
    .create_decompress = CreateDecoder,
    .destroy_decompress =
        [](JpegStruct *jpeg) {
          jpeg_destroy_decompress(&DecoderOf(jpeg)->jpeg);
          delete DecoderOf(jpeg);
        },
    .read_header =
        [](JpegStruct *to) {
          jpeg_decompress_struct *jpeg = &DecoderOf(to)->jpeg;
          jpeg_read_header(jpeg, TRUE);
          to->width = jpeg->image_width;
          to->height = jpeg->image_height;
          to->components = jpeg->num_components;
        },
    .start_decompress =
        [](JpegStruct *jpeg, JpegColorSpace color_space) {
          DecoderOf(jpeg)->jpeg.out_color_space = J_COLOR_SPACE(color_space);
          jpeg_start_decompress(&DecoderOf(jpeg)->jpeg);
        },
    .read_scanlines =
        [](JpegStruct *jpeg, uint8_t **rows, uint32_t count) {
          jpeg->next_row += jpeg_read_scanlines(&DecoderOf(jpeg)->jpeg, rows, count);
        },
    .finish_decompress = [](JpegStruct *jpeg) { jpeg_finish_decompress(&DecoderOf(jpeg)->jpeg); },
    .create_compress = CreateEncoder,
    .destroy_compress =
        [](JpegStruct *jpeg) {
          jpeg_destroy_compress(&EncoderOf(jpeg)->jpeg);
          delete EncoderOf(jpeg);
        },
    .start_compress =
        [](JpegStruct *from, uint32_t width, uint32_t height, int quality) {
          jpeg_compress_struct *jpeg = &EncoderOf(from)->jpeg;
          jpeg->image_width = from->width = width;
          jpeg->image_height = from->height = height;
          jpeg->input_components = 3;
          jpeg->in_color_space = JCS_RGB;
          jpeg_set_defaults(jpeg);
          jpeg_set_quality(jpeg, quality, TRUE);
          jpeg_start_compress(jpeg, TRUE);
        },
    .write_scanlines =
        [](JpegStruct *jpeg, uint8_t **rows, uint32_t count) {
          jpeg->next_row += jpeg_write_scanlines(&EncoderOf(jpeg)->jpeg, rows, count);
        },
    .finish_compress = [](JpegStruct *jpeg) { jpeg_finish_compress(&EncoderOf(jpeg)->jpeg); },
};
static_assert(int(JPEG_RGB) == JCS_RGB && int(JPEG_CMYK) == JCS_CMYK);
}  // namespace
#endif

inline namespace morphos {
#ifdef HAVE_LIBJPEG
const JfifFunctions *GetJfifFunctions(const Library *) { return &functions; }
#else
const JfifFunctions *GetJfifFunctions(const Library *) { return nullptr; }
#endif
}  // namespace morphos
