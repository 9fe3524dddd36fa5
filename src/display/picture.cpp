/*
 * Writes a picture to a PNG file through libpng's simplified interface, after creating the folders
 * above it.
 */
#include "display/picture.h"

#include <png.h>

#include "foundation/errors.h"

namespace tessary::engine {

void Picture::Save(const std::filesystem::path& file) const {
    std::error_code ignored;  // writing the file reports the error
    std::filesystem::create_directories(file.parent_path(), ignored);
    png_image image{.version = PNG_IMAGE_VERSION,
                    .width = static_cast<png_uint_32>(width),
                    .height = static_cast<png_uint_32>(height),
                    .format = PNG_FORMAT_RGBA,
                    .flags = PNG_IMAGE_FLAG_FAST};
    // The stride is negative because the bottom row comes first in memory, while a PNG starts at
    // the top. A width of 100 gives -400.
    const int bottomRowFirst = -width * static_cast<int>(sizeof(Color32));
    if (!pixels.empty() && png_image_write_to_file(&image, file.c_str(), 0, pixels.data(), bottomRowFirst, nullptr))
        return;
    // libpng fills image.message, but it is not called for an empty picture.
    throw InvalidOperationException(
        Format("The picture {0} cannot be saved: {1}", file.string(), pixels.empty() ? "it is empty" : image.message));
}

}  // namespace tessary::engine
