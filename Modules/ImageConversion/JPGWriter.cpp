/*
 * Writes an image as a JPG file with libjpeg, first into a buffer that the library allocates, then
 * at the end of the caller's array. WriteJPG owns the error handler, the compressor and the
 * buffer; Write, which errors jump back into, only borrows them, so they can still be cleaned up
 * after a failure.
 */
#include "Modules/ImageConversion/ImageWriters.h"
#include "Modules/ImageConversion/JPGErrors.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstdlib>

namespace
{
void LogAndJump(j_common_ptr jpg)
{
    char message[JMSG_LENGTH_MAX];
    jpg->err->format_message(jpg, message);
    LogError("%s", message);
    // The library doesn't expect its error handler to return, so the message is logged first.
    JPGErrors::Jump(jpg);
}

/// Errors jump back into it, so it has no objects that need a destructor.
bool Write(jpeg_compress_struct& jpg, JPGErrors& errors, const ImageReference& image, int quality, unsigned char** file,
           unsigned long* size)
{
    if (setjmp(errors.jump))
        return false;
    jpeg_create_compress(&jpg);
    jpeg_mem_dest(&jpg, file, size);
    jpg.image_width = JDIMENSION(image.GetWidth());
    jpg.image_height = JDIMENSION(image.GetHeight());
    jpg.input_components = GetComponentCount(image.GetFormat());
    // The fourth byte of RGBA is skipped, as JPG has no alpha. This has to be set before
    // jpeg_set_defaults, which goes by it.
    jpg.in_color_space = jpg.input_components == 1 ? JCS_GRAYSCALE : jpg.input_components == 4 ? JCS_EXT_RGBX : JCS_RGB;
    jpeg_set_defaults(&jpg);
    jpeg_set_quality(&jpg, quality, FALSE);
    jpeg_start_compress(&jpg, TRUE);
    for (int y = image.GetHeight() - 1; y >= 0; --y)
    {
        JSAMPROW row = image.GetRowPtr(y);
        jpeg_write_scanlines(&jpg, &row, 1);
    }
    jpeg_finish_compress(&jpg);
    return true;
}
} // namespace

bool WriteJPG(const ImageReference& image, int quality, dynamic_array<uint8_t>& out)
{
    JPGErrors errors(LogAndJump);
    jpeg_compress_struct jpg = {};
    jpg.err = &errors.manager;
    unsigned char* file = nullptr;
    unsigned long size = 0;
    const bool isWritten = Write(jpg, errors, image, quality, &file, &size);
    if (isWritten)
        out.insert(out.end(), file, file + size);
    // Cleaning up is needed after a failure too, so it stands outside the condition.
    jpeg_destroy_compress(&jpg);
    free(file);
    return isWritten;
}
