#include "Runtime/GfxDevice/GraphicsFormat.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"

namespace
{
constexpr int kCompressed = kFormatFlagCompressed;
constexpr int kPacked = kFormatFlagPacked;
constexpr int kSRGB = kFormatFlagSRGB;
constexpr int kNormalized = kFormatFlagNormalized;
constexpr int kInteger = kFormatFlagInteger;
constexpr int kFloat = kFormatFlagFloat;
constexpr int kDepth = kFormatFlagDepth;
constexpr int kStencil = kFormatFlagStencil;
constexpr int kWholeBlocks = kFormatFlagWholeBlocks;
constexpr int kAlphaTest = kFormatFlagAlphaTest;
constexpr int kExtendedRange = kFormatFlagExtendedRange;
constexpr int kSubstitutes = kFormatFlagSubstitutes;
constexpr int kDeprecated = kFormatFlagDeprecated;
constexpr int kUNorm = kFormatFlagNormalized | kFormatFlagUnsigned;
constexpr int kSNorm = kFormatFlagNormalized | kFormatFlagSigned;
constexpr int kUInt = kFormatFlagInteger | kFormatFlagUnsigned;
constexpr int kSInt = kFormatFlagInteger | kFormatFlagSigned;
constexpr int kUFloat = kFormatFlagFloat | kFormatFlagUnsigned;
constexpr int kSFloat = kFormatFlagFloat | kFormatFlagSigned;

constexpr uint8_t kSubstitutes21[] = {49, 45, 48, 5, 8, 0};
constexpr uint8_t kSubstitutes22[] = {50, 46, 48, 6, 8, 0};
constexpr uint8_t kSubstitutes23[] = {51, 52, 47, 48, 8, 0};
constexpr uint8_t kSubstitutes24[] = {52, 48, 8, 0};
constexpr uint8_t kSubstitutes25[] = {49, 45, 48, 9, 12, 8, 0};
constexpr uint8_t kSubstitutes26[] = {50, 46, 48, 6, 12, 8, 0};
constexpr uint8_t kSubstitutes27[] = {51, 52, 47, 48, 12, 8, 0};
constexpr uint8_t kSubstitutes28[] = {52, 48, 12, 8, 0};
} // namespace

// clang-format off
const GraphicsFormatDesc g_GraphicsFormatDescs[kGraphicsFormatCount] = {
    // block size, width, height, depth, swizzle, colour and alpha components, flags, then the formats: linear, sRGB,
    // with alpha, fallback, texture format, render texture format
    {0, 0, 0, 0, "0001", 0, 0, 0, 0, 0, 0, 0, 0, 29, "None", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUNorm | kSRGB, 5, 1, 4, 4, 63, 16, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUNorm | kSRGB, 6, 2, 4, 4, 62, 25, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUNorm | kSRGB, 7, 3, 4, 4, 3, 29, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm | kSRGB, 8, 4, 4, 8, 4, 0, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUNorm, 5, 1, 8, 8, 63, 16, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUNorm, 6, 2, 8, 8, 62, 25, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUNorm, 7, 3, 8, 8, 3, 29, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm, 8, 4, 8, 0, 4, 0, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kSNorm, 9, 9, 12, 12, 0, 29, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kSNorm, 10, 10, 12, 12, 0, 29, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kSNorm, 11, 11, 12, 12, 0, 29, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSNorm, 12, 12, 12, 0, 0, 29, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUInt, 13, 13, 16, 16, 0, 29, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUInt, 14, 14, 16, 16, 0, 29, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUInt, 15, 15, 16, 16, 0, 29, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUInt, 16, 16, 16, 0, 0, 29, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kSInt, 17, 17, 20, 20, 0, 29, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kSInt, 18, 18, 20, 20, 0, 29, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kSInt, 19, 19, 20, 20, 0, 29, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSInt, 20, 20, 20, 0, 0, 29, "R8B8G8A8", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kUNorm | kSubstitutes, 21, 21, 24, 24, 9, 28, "R16", kSubstitutes21},
    {4, 1, 1, 1, "RG01", 2, 0, kUNorm | kSubstitutes, 22, 22, 24, 24, 72, 23, "R16G16", kSubstitutes22},
    {6, 1, 1, 1, "RGB1", 3, 0, kUNorm | kSubstitutes, 23, 23, 24, 24, 73, 29, "R16G16B16", kSubstitutes23},
    {8, 1, 1, 1, "RGBA", 3, 1, kUNorm | kSubstitutes, 24, 24, 24, 0, 74, 10, "R16G16B16A16", kSubstitutes24},
    {2, 1, 1, 1, "R001", 1, 0, kSNorm | kSubstitutes, 25, 25, 28, 28, 0, 29, "R16", kSubstitutes25},
    {4, 1, 1, 1, "RG01", 2, 0, kSNorm | kSubstitutes, 26, 26, 28, 28, 0, 29, "R16G16", kSubstitutes26},
    {6, 1, 1, 1, "RGB1", 3, 0, kSNorm | kSubstitutes, 27, 27, 28, 28, 0, 29, "R16G16B16", kSubstitutes27},
    {8, 1, 1, 1, "RGBA", 3, 1, kSNorm | kSubstitutes, 28, 28, 28, 0, 0, 29, "R16G16B16A16", kSubstitutes28},
    {2, 1, 1, 1, "R001", 1, 0, kUInt, 29, 29, 32, 32, 0, 29, "R16", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kUInt, 30, 30, 32, 32, 0, 29, "R16G16", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kUInt, 31, 31, 32, 32, 0, 29, "R16G16B16", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kUInt, 32, 32, 32, 0, 0, 24, "R16G16B16A16", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kSInt, 33, 33, 36, 36, 0, 29, "R16", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kSInt, 34, 34, 36, 36, 0, 29, "R16G16", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kSInt, 35, 35, 36, 36, 0, 29, "R16G16B16", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kSInt, 36, 36, 36, 0, 0, 29, "R16G16B16A16", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kUInt, 37, 37, 40, 40, 0, 29, "R32", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kUInt, 38, 38, 40, 40, 0, 29, "R32G32", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kUInt, 39, 39, 40, 40, 0, 29, "R32G32B32", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kUInt, 40, 40, 40, 0, 0, 29, "R32G32B32A32", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kSInt, 41, 41, 44, 44, 0, 19, "R32", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kSInt, 42, 42, 44, 44, 0, 18, "R32G32", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kSInt, 43, 43, 44, 44, 0, 29, "R32G32B32", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kSInt, 44, 44, 44, 0, 0, 17, "R32G32B32A32", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kSFloat, 45, 45, 48, 48, 15, 15, "RHalf", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kSFloat, 46, 46, 48, 48, 16, 13, "RGHalf", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kSFloat, 47, 47, 48, 48, 0, 29, "RGBHalf", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kSFloat, 48, 48, 48, 52, 17, 2, "RGBAHalf", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kSFloat, 49, 49, 52, 52, 18, 14, "RFloat", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kSFloat, 50, 50, 52, 52, 19, 12, "RGFloat", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kSFloat, 51, 51, 52, 52, 23, 29, "RGBFloat", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kSFloat, 52, 52, 52, 0, 20, 11, "RGBAFloat", nullptr},
    {1, 1, 1, 1, "000R", 1, 0, kUNorm, 53, 53, 8, 8, 0, 29, "L8", nullptr},
    {1, 1, 1, 1, "000R", 0, 1, kUNorm, 54, 54, 54, 8, 1, 29, "A8", nullptr},
    {2, 1, 1, 1, "000R", 0, 1, kUNorm, 55, 55, 55, 54, 0, 29, "A16", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUNorm | kSRGB, 58, 56, 57, 3, 8, 29, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB, 59, 57, 57, 4, 14, 20, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUNorm, 58, 56, 59, 7, 8, 29, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm, 59, 57, 59, 8, 14, 20, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kSNorm, 60, 60, 61, 11, 0, 29, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSNorm, 61, 61, 61, 12, 0, 29, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUInt, 62, 62, 63, 15, 0, 29, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUInt, 63, 63, 63, 16, 0, 29, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kSInt, 64, 64, 65, 19, 0, 29, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSInt, 65, 65, 65, 20, 0, 29, "B8G8R8A8", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked, 66, 66, 66, 8, 13, 29, "RGBA4", nullptr},
    {2, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked, 67, 67, 67, 66, 2, 5, "BGRA4", nullptr},
    {2, 1, 1, 1, "RGB1", 3, 0, kUNorm | kPacked, 68, 68, 66, 7, 0, 29, "R5G6B5", nullptr},
    {2, 1, 1, 1, "RGB1", 3, 0, kUNorm | kPacked, 69, 69, 67, 68, 7, 4, "B5G6B5", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, 70, 70, 66, 8, 0, 29, "RGB5A1", nullptr},
    {2, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest, 71, 71, 67, 70, 0, 6, "BGR5A1", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, 72, 72, 66, 71, 0, 29, "A1RGB5", nullptr},
    {4, 1, 1, 1, "RGB1", 3, 0, kUFloat | kPacked, 73, 73, 48, 47, 22, 29, "RGB9E5", nullptr},
    {4, 1, 1, 1, "RGB1", 3, 0, kUFloat | kPacked, 74, 74, 48, 47, 0, 22, "RG11B10", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, 75, 75, 75, 24, 0, 8, "RGB10A2", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUInt | kPacked | kAlphaTest, 76, 76, 76, 32, 0, 29, "RGB10A2", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSInt | kPacked | kAlphaTest, 77, 77, 77, 36, 0, 29, "RGB10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest, 78, 78, 78, 75, 0, 8, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUInt | kPacked | kAlphaTest, 79, 79, 79, 76, 0, 29, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSInt | kPacked | kAlphaTest, 80, 80, 80, 77, 0, 29, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB | kPacked | kAlphaTest | kExtendedRange, 82, 81, 81, 24, 0, 29, "BGR10A2XR", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest | kExtendedRange, 82, 81, 82, 24, 0, 29, "BGR10A2XR", nullptr},
    {4, 1, 1, 1, "BGR1", 3, 0, kUNorm | kSRGB | kPacked | kExtendedRange, 84, 83, 85, 24, 0, 29, "BGR10XR", nullptr},
    {4, 1, 1, 1, "BGR1", 3, 0, kUNorm | kPacked | kExtendedRange, 84, 83, 86, 24, 0, 27, "BGR10XR", nullptr},
    {8, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB | kPacked | kExtendedRange, 86, 85, 85, 24, 0, 29, "BGRA10XR", nullptr},
    {8, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kExtendedRange, 86, 85, 86, 24, 0, 26, "BGRA10XR", nullptr},
    {4, 1, 1, 1, "ARGB", 3, 1, kUNorm | kSRGB, 88, 87, 87, 4, 5, 20, "A8R8G8B8", nullptr},
    {4, 1, 1, 1, "ARGB", 3, 1, kUNorm, 88, 87, 88, 8, 5, 20, "A8R8G8B8", nullptr},
    {16, 1, 1, 1, "ARGB", 3, 1, kSFloat, 89, 89, 89, 52, 6, 29, "ARGB Float", nullptr},
    {2, 1, 1, 1, "RGBA", 1, 0, kPacked | kNormalized | kDepth, 90, 90, 0, 0, 0, 29, "D16 UNorm", nullptr},
    {3, 1, 1, 1, "RGBA", 1, 0, kPacked | kNormalized | kDepth, 91, 91, 0, 0, 0, 29, "D24 UNorm", nullptr},
    {4, 1, 1, 1, "RGBA", 2, 0, kPacked | kNormalized | kDepth | kStencil, 92, 92, 0, 0, 0, 29, "D24 UNorm S8 UInt", nullptr},
    {4, 1, 1, 1, "RGBA", 1, 0, kPacked | kFloat | kDepth, 93, 93, 0, 0, 0, 29, "D32 SFloat", nullptr},
    {8, 1, 1, 1, "RGBA", 2, 0, kPacked | kFloat | kDepth | kStencil, 94, 94, 0, 0, 0, 29, "D32 SFloat S8 UInt", nullptr},
    {1, 1, 1, 1, "RGBA", 1, 0, kPacked | kInteger | kStencil, 95, 95, 0, 0, 0, 29, "S8 UInt", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kAlphaTest, 97, 96, 100, 4, 10, 29, "DXT1|BC1", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kAlphaTest, 97, 96, 101, 8, 10, 29, "DXT1|BC1", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 99, 98, 98, 4, 11, 29, "DXT3|BC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, 99, 98, 99, 8, 11, 29, "DXT3|BC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 101, 100, 100, 4, 12, 29, "DXT5|BC3", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, 101, 100, 101, 8, 12, 29, "DXT5|BC3", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kUNorm | kCompressed, 102, 102, 0, 8, 26, 29, "BC4", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kSNorm | kCompressed, 103, 103, 0, 12, 0, 29, "BC4", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kUNorm | kCompressed, 104, 104, 0, 8, 27, 29, "BC5", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kSNorm | kCompressed, 105, 105, 0, 12, 0, 29, "BC5", nullptr},
    {16, 4, 4, 1, "RGB1", 3, 0, kUFloat | kCompressed, 106, 106, 0, 48, 24, 29, "BC6H", nullptr},
    {16, 4, 4, 1, "RGB1", 3, 0, kSFloat | kCompressed, 107, 107, 0, 48, 0, 29, "BC6H", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 109, 108, 108, 4, 25, 29, "BC7", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, 109, 108, 109, 8, 25, 29, "BC7", nullptr},
    {8, 8, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kWholeBlocks, 111, 110, 114, 4, 30, 29, "PVRTC 2BPP", nullptr},
    {8, 8, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kWholeBlocks, 111, 110, 115, 8, 30, 29, "PVRTC 2BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kWholeBlocks, 113, 112, 116, 4, 32, 29, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kWholeBlocks, 113, 112, 117, 8, 32, 29, "PVRTC 4BPP", nullptr},
    {8, 8, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kWholeBlocks, 115, 114, 114, 4, 31, 29, "PVRTC 2BPP", nullptr},
    {8, 8, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kWholeBlocks, 115, 114, 115, 8, 31, 29, "PVRTC 2BPP", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kWholeBlocks, 117, 116, 116, 4, 33, 29, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kWholeBlocks, 117, 116, 117, 8, 33, 29, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed, 118, 118, 124, 8, 34, 29, "ETC", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed, 120, 119, 123, 4, 45, 29, "ETC2", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed, 120, 119, 124, 8, 45, 29, "ETC2", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kAlphaTest, 122, 121, 123, 4, 46, 29, "ETC2 punchthrough", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kAlphaTest, 122, 121, 124, 8, 46, 29, "ETC2 punchthrough", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 124, 123, 123, 4, 47, 29, "ETC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, 124, 123, 124, 8, 47, 29, "ETC2", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kUNorm | kCompressed, 125, 125, 0, 5, 41, 29, "EAC", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kSNorm | kCompressed, 126, 126, 0, 10, 42, 29, "EAC", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kUNorm | kCompressed, 127, 127, 0, 6, 43, 29, "EAC", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kSNorm | kCompressed, 128, 128, 0, 10, 44, 29, "EAC", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 130, 129, 129, 4, 48, 29, "ASTC4X4", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, 130, 129, 130, 8, 48, 29, "ASTC4X4", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 132, 131, 131, 4, 49, 29, "ASTC5X5", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUNorm | kCompressed, 132, 131, 132, 8, 49, 29, "ASTC5X5", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 134, 133, 133, 4, 50, 29, "ASTC6X6", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUNorm | kCompressed, 134, 133, 134, 8, 50, 29, "ASTC6X6", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 136, 135, 135, 4, 51, 29, "ASTC8X8", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUNorm | kCompressed, 136, 135, 136, 8, 51, 29, "ASTC8X8", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 138, 137, 137, 4, 52, 29, "ASTC10X10", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUNorm | kCompressed, 138, 137, 138, 8, 52, 29, "ASTC10X10", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, 140, 139, 139, 4, 53, 29, "ASTC12X12", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUNorm | kCompressed, 140, 139, 140, 8, 53, 29, "ASTC12X12", nullptr},
    {2, 2, 2, 2, "0001", 3, 0, 0, 141, 141, 0, 0, 21, 21, "YUV", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kDepth | kDeprecated, 142, 142, 0, 66, 13, 1, "Depth", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kDepth | kDeprecated, 143, 143, 0, 66, 13, 3, "Shadow", nullptr},
    {2, 2, 2, 2, "0001", 3, 0, kDeprecated, 144, 144, 0, 0, 0, 21, "Video", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUFloat | kCompressed, 145, 145, 145, 73, 66, 29, "ASTC4X4", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUFloat | kCompressed, 146, 146, 146, 73, 67, 29, "ASTC5X5", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUFloat | kCompressed, 147, 147, 147, 73, 68, 29, "ASTC6X6", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUFloat | kCompressed, 148, 148, 148, 73, 69, 29, "ASTC8X8", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUFloat | kCompressed, 149, 149, 149, 73, 70, 29, "ASTC10X10", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUFloat | kCompressed, 150, 150, 150, 73, 71, 29, "ASTC12X12", nullptr},
    {3, 1, 1, 1, "RGBA", 2, 0, kPacked | kNormalized | kDepth | kStencil, 151, 151, 0, 0, 0, 29, "D16 UNorm S8 UInt", nullptr},
};
// clang-format on

int GetBlockSize(GraphicsFormat format)
{
    if (format == kFormatD32_SFloat_S8_UInt && GetGfxDeviceRendererType() == kGfxDeviceMetal)
        return 5;
    return GetGraphicsFormatDesc(format).blockSize;
}

namespace
{
FormatSwizzle GetSwizzle(GraphicsFormat format, int channel)
{
    switch (GetGraphicsFormatDesc(format).swizzle[channel])
    {
    case 'R':
        return kFormatSwizzleR;
    case 'G':
        return kFormatSwizzleG;
    case 'B':
        return kFormatSwizzleB;
    case 'A':
        return kFormatSwizzleA;
    case '0':
        return kFormatSwizzle0;
    default:
        return kFormatSwizzle1;
    }
}

bool HasComponentSize(GraphicsFormat format, int bytes)
{
    const GraphicsFormatDesc& desc = GetGraphicsFormatDesc(format);
    return IsIEEE754Format(format) && !IsCompressedFormat(format) &&
           desc.blockSize == bytes * GetComponentCount(format) * desc.blockWidth * desc.blockHeight * desc.blockDepth;
}
} // namespace

FormatSwizzle GetSwizzleR(GraphicsFormat format)
{
    return GetSwizzle(format, 0);
}

FormatSwizzle GetSwizzleG(GraphicsFormat format)
{
    return GetSwizzle(format, 1);
}

FormatSwizzle GetSwizzleB(GraphicsFormat format)
{
    return GetSwizzle(format, 2);
}

FormatSwizzle GetSwizzleA(GraphicsFormat format)
{
    return GetSwizzle(format, 3);
}

int GetDepthBits(GraphicsFormat format)
{
    switch (format)
    {
    case kFormatD16_UNorm:
    case kFormatD16_UNorm_S8_UInt:
        return 16;
    case kFormatD24_UNorm:
    case kFormatD24_UNorm_S8_UInt:
        return 24;
    case kFormatD32_SFloat:
    case kFormatD32_SFloat_S8_UInt:
        return 32;
    default:
        return 0;
    }
}

bool IsFloatFormat(GraphicsFormat format)
{
    return HasComponentSize(format, 4);
}

bool IsHalfFormat(GraphicsFormat format)
{
    return HasComponentSize(format, 2);
}

bool Is16BitPackedFormat(GraphicsFormat format)
{
    return GetColorComponentCount(format) >= 3 && format < kFormatYUV && GetBlockSize(format) == 2;
}

bool IsHDRFormat(GraphicsFormat format)
{
    return IsFloatFormat(format) || IsHalfFormat(format) || format == kFormatRGB9E5_UFloat ||
           format == kFormatRG11B10_UFloat || format == kFormatBC6H_UFloat || format == kFormatBC6H_SFloat ||
           IsASTCHDRFormat(format);
}

bool IsSwizzleFormat(GraphicsFormat format)
{
    const char* swizzle = GetGraphicsFormatDesc(format).swizzle;
    for (int i = 0; i < 4; ++i)
        if (swizzle[i] != "RGBA"[i] && swizzle[i] != "0001"[i])
            return true;
    return false;
}

core::string GetFormatString(GraphicsFormat format)
{
    const GraphicsFormatDesc& desc = GetGraphicsFormatDesc(format);
    if (desc.blockSize == 0 || format == kFormatYUV)
        return core::string(desc.name);
    if (format == kFormatLuminance8_UNorm)
        return core::string("Luminance8 UNorm");
    if (desc.flags & kDeprecated)
        return core::Format("%s Deprecated", desc.name);

    core::string text;
    if (desc.flags & kPacked)
        text = desc.name;
    else if (IsAlphaOnlyFormat(format))
        text = "Alpha";
    else
        for (int i = 0; i < 4; ++i)
            if (desc.swizzle[i] > '1')
                text += desc.swizzle[i];
    if (desc.flags & kCompressed)
        text += core::Format(" Compressed %s", desc.name);
    else if (!(desc.flags & kPacked))
        text += core::Format("%d", desc.blockSize * 8 / GetComponentCount(format));

    if (IsDepthStencilFormat(format))
        return text;
    if (IsSRGBFormat(format))
        return text + " sRGB";
    const struct
    {
        int flags;
        const char* name;
    } kinds[] = {{kUFloat, " UFloat"}, {kSFloat, " SFloat"}, {kUNorm, " UNorm"},
                 {kSNorm, " SNorm"},   {kUInt, " UInt"},     {kSInt, " SInt"}};
    for (const auto& [flags, name] : kinds)
        if (HasFormatFlags(format, flags))
            return text + name;
    return text;
}
