#include "Modules/TextRendering/Fonts/FreeTypeLibrary.h"

#include "Modules/TextRendering/Fonts/FontFaces.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"

#include FT_BITMAP_H
#include FT_MODULE_H

namespace
{
MemLabelId GetLabel(FT_Memory memory)
{
    return *static_cast<const MemLabelId*>(memory->user);
}
void* AllocateForFreeType(FT_Memory memory, long size)
{
    return AllocateWithLabel(size, 16, GetLabel(memory));
}
void FreeForFreeType(FT_Memory memory, void* block)
{
    FreeWithLabel(block, GetLabel(memory));
}
void* ReallocateForFreeType(FT_Memory memory, long, long newSize, void* block)
{
    return ReallocateWithLabel(block, newSize, 16, GetLabel(memory));
}

constinit FreeTypeLibrary s_Library(kMemFont);
FT_Bitmap s_GrayBitmap;
bool s_HasGrayBitmap = false;
} // namespace

int FreeTypeLibrary::Open()
{
    m_Memory = {&m_Label, &AllocateForFreeType, &FreeForFreeType, &ReallocateForFreeType};
    if (const FT_Error error = FT_New_Library(&m_Memory, &m_Library))
    {
        m_Library = nullptr;
        return error;
    }
    FT_Add_Default_Modules(m_Library);
    return 0;
}

void FreeTypeLibrary::Close()
{
    if (m_Library)
        FT_Done_Library(m_Library);
    m_Library = nullptr;
}

FT_Library GetFontLibrary()
{
    return s_Library.Get();
}

void InitializeDynamicFonts()
{
    if (s_Library.Open() != 0)
        LogError("Could not initialize FreeType");
    RegisterAllowNameConversion("CharacterInfo", "width", "advance");
}

void CleanupDynamicFonts()
{
    if (s_HasGrayBitmap)
        FT_Bitmap_Done(s_Library.Get(), &s_GrayBitmap);
    s_HasGrayBitmap = false;
    s_Library.Close();
    ForgetSystemFonts();
}

const FT_Bitmap& ConvertToGray(const FT_Bitmap& bitmap)
{
    if (bitmap.pixel_mode == FT_PIXEL_MODE_GRAY)
        return bitmap;
    if (!s_HasGrayBitmap)
        FT_Bitmap_New(&s_GrayBitmap);
    s_HasGrayBitmap = true;
    if (FT_Bitmap_Convert(s_Library.Get(), &bitmap, &s_GrayBitmap, 4) != 0)
    {
        s_GrayBitmap.rows = s_GrayBitmap.width = 0;
    }
    else if (s_GrayBitmap.num_grays > 1 && s_GrayBitmap.num_grays != 256)
    {
        const uint32_t factor = 255 / (s_GrayBitmap.num_grays - 1);
        for (size_t i = 0; i < size_t(s_GrayBitmap.rows) * s_GrayBitmap.pitch; ++i)
            s_GrayBitmap.buffer[i] = uint8_t(s_GrayBitmap.buffer[i] * factor);
    }
    return s_GrayBitmap;
}
