/*
 * Packs each text with the help of a similar one, unpacks it with that same similar text, and
 * expects the text back unchanged, within a limit on the packed size.
 */
#include "Runtime/Shaders/Programs/PackedCode.h"

#include <gtest/gtest.h>
#include <random>
#include <string>

TEST(PackedCodeTest, CodeComesBackWhateverItIsPackedWith)
{
    std::string first, noise;
    // The fixed seed gives the same texts on each run, so the size limits can be exact numbers.
    std::mt19937 random(1);
    for (int line = 0; line < 300; ++line)
        first += "float value" + std::to_string(random() % 1000) + " = texture(map, place).r;\n";
    for (int i = 0; i < 5000; ++i)
        noise += char(random());
    const std::string variant = "#define FOG 1\n" + first,
                      longer = first + noise + first + noise + first + first + first;

    const struct
    {
        const std::string code, similar;
        // Noise may take no more than its own length although it hardly repeats, and an empty text
        // must take 0 bytes.
        size_t mostBytes;
    } kCases[] = {{variant, first, 150},        {first, first, 100}, {first, "", first.size() / 2},
                  {noise, first, noise.size()}, {"", first, 0},      {"?", "?", 1},
                  {longer, longer, 400}};
    for (const auto& [code, similar, mostBytes] : kCases)
    {
        const auto bytes = [](const std::string& text)
        {
            const auto* begin = reinterpret_cast<const uint8_t*>(text.data());
            return PackedCode::Code(begin, begin + text.size());
        };
        PackedCode packed;
        packed.Pack(bytes(code), bytes(similar));
        EXPECT_LE(packed.GetPackedSize(), mostBytes) << code.substr(0, 20);
        PackedCode::Code out;
        packed.Unpack(bytes(similar), out);
        EXPECT_TRUE(std::string(out.begin(), out.end()) == code) << code.substr(0, 20);
    }
}
