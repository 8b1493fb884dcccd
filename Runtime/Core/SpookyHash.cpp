/*
 * Turns a message and two seed words into a 128-bit hash. Messages under 192 bytes go to Short,
 * which keeps four words of state and finishes with EndShort; longer ones pass through Mix in
 * blocks of 96 bytes, with twelve words of state, and finish with EndPartial. Both paths work the
 * length into the tail before the final mixing. Words are read in the machine's byte order, so the
 * hash depends on it.
 */
#include "Runtime/Core/SpookyHash.h"

#include <bit>
#include <cstring>
#include <utility>

namespace
{
constexpr uint64_t kFiller = 0xdeadbeefdeadbeef;
constexpr size_t kWords = 12;
constexpr size_t kBlockSize = kWords * sizeof(uint64_t);

constexpr int kMixRotations[kWords] = {11, 32, 43, 31, 17, 28, 39, 57, 55, 54, 22, 46};
constexpr int kEndRotations[kWords] = {44, 15, 34, 21, 38, 33, 10, 13, 38, 53, 42, 54};

uint64_t Load(const uint8_t* bytes)
{
    // The copy lets a message begin at any address; reading through a cast pointer would need
    // alignment.
    uint64_t word;
    memcpy(&word, bytes, sizeof(word));
    return word;
}

/// Calls `step` with the constants 0 to 11, so that the state stays in registers.
template <class Step>
void ForEachWord(Step step)
{
    [&]<size_t... I>(std::index_sequence<I...>)
    {
        (step(std::integral_constant<size_t, I>()), ...);
    }
    (std::make_index_sequence<kWords>());
}

void Mix(uint64_t (&s)[kWords], const uint8_t* data)
{
    ForEachWord(
        [&](auto i)
        {
            // The order of the steps matters, as each works on words the one before has changed.
            // Step 0 adds to s[0], changes s[2] by s[10] and s[11] by s[0], rotates s[0] by 11 and
            // adds s[1] to s[11]; step 1 then reads that s[11].
            s[i] += Load(data + i * sizeof(uint64_t));
            s[(i + 2) % kWords] ^= s[(i + 10) % kWords];
            s[(i + 11) % kWords] ^= s[i];
            s[i] = std::rotl(s[i], kMixRotations[i]);
            s[(i + 11) % kWords] += s[(i + 1) % kWords];
        });
}

void EndPartial(uint64_t (&h)[kWords])
{
    ForEachWord(
        [&](auto i)
        {
            h[(i + 11) % kWords] += h[(i + 1) % kWords];
            h[(i + 2) % kWords] ^= h[(i + 11) % kWords];
            h[(i + 1) % kWords] = std::rotl(h[(i + 1) % kWords], kEndRotations[i]);
        });
}

void MixShort(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d)
{
    const auto step = [](uint64_t& x, uint64_t y, uint64_t& z, int rotation)
    {
        x = std::rotl(x, rotation) + y;
        z ^= x;
    };
    step(c, d, a, 50), step(d, a, b, 52), step(a, b, c, 30), step(b, c, d, 41);
    step(c, d, a, 54), step(d, a, b, 48), step(a, b, c, 38), step(b, c, d, 37);
    step(c, d, a, 62), step(d, a, b, 34), step(a, b, c, 5), step(b, c, d, 36);
}

void EndShort(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d)
{
    const auto step = [](uint64_t& x, uint64_t& y, int rotation)
    {
        x ^= y;
        y = std::rotl(y, rotation);
        x += y;
    };
    step(d, c, 15), step(a, d, 52), step(b, a, 26), step(c, b, 51);
    step(d, c, 28), step(a, d, 9), step(b, a, 47), step(c, b, 54);
    step(d, c, 32), step(a, d, 25), step(b, a, 63);
}
} // namespace

void SpookyHash::Short(const void* message, uint64_t length, uint64_t& hash1, uint64_t& hash2)
{
    const auto* bytes = static_cast<const uint8_t*>(message);
    uint64_t remainder = length;
    uint64_t a = hash1, b = hash2, c = kFiller, d = kFiller;
    for (; remainder >= 32; remainder -= 32, bytes += 32)
    {
        c += Load(bytes);
        d += Load(bytes + 8);
        MixShort(a, b, c, d);
        // These two words are stirred in by the next MixShort, or by EndShort when no more
        // follows.
        a += Load(bytes + 16);
        b += Load(bytes + 24);
    }
    if (remainder >= 16)
    {
        c += Load(bytes);
        d += Load(bytes + 8);
        MixShort(a, b, c, d);
        remainder -= 16;
        bytes += 16;
    }

    // Only the low byte of the length survives the shift. On a little-endian machine no message
    // byte shares its place, since a tail of at most 15 bytes leaves the top byte of last[1] zero.
    d += length << 56;
    if (remainder > 0)
    {
        // Loading 16 bytes straight from the message would read past its end.
        uint64_t last[2] = {};
        memcpy(last, bytes, remainder);
        c += last[0];
        d += last[1];
    }
    else
    {
        c += kFiller;
        d += kFiller;
    }
    EndShort(a, b, c, d);
    hash1 = a;
    hash2 = b;
}

void SpookyHash::Hash128(const void* message, uint64_t length, uint64_t& hash1, uint64_t& hash2)
{
    if (length < kShortLength)
        return Short(message, length, hash1, hash2);

    uint64_t state[kWords];
    for (size_t i = 0; i < kWords; i += 3)
    {
        state[i] = hash1;
        state[i + 1] = hash2;
        state[i + 2] = kFiller;
    }
    const auto* bytes = static_cast<const uint8_t*>(message);
    for (; length >= kBlockSize; length -= kBlockSize, bytes += kBlockSize)
        Mix(state, bytes);

    // The last block ends in its length and is added, not mixed.
    uint8_t last[kBlockSize] = {};
    // What the blocks left is 0 to 95 bytes, so the last byte is free for that count. A message of
    // 200 bytes has two full blocks and 8 bytes over, and last[95] becomes 8.
    memcpy(last, bytes, length);
    last[kBlockSize - 1] = length;
    for (size_t i = 0; i < kWords; ++i)
        state[i] += Load(last + i * sizeof(uint64_t));
    for (int i = 0; i < 3; ++i)
        EndPartial(state);
    hash1 = state[0];
    hash2 = state[1];
}
