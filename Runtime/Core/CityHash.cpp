/*
 * Hashes bytes to 64 bits, with a separate method for each range of lengths: up to 16, 17 to 32,
 * 33 to 64, and longer. The short methods read words from both ends of the input and let them
 * overlap, so they need neither a loop over the tail nor padding. Longer input keeps a state of
 * seven words that takes in 64 bytes per round. All of them finish by multiplying and folding high
 * bits into low ones.
 */
#include "Runtime/Core/CityHash.h"

#include <bit>
#include <cstring>
#include <utility>

namespace
{
constexpr uint64_t k0 = 0xc3a5c85c97cb3127;
constexpr uint64_t k1 = 0xb492b66fbe98f273;
constexpr uint64_t k2 = 0x9ae16a3b2f90404f;
constexpr uint64_t kMultiplier = 0x9ddfea08eb382d69;

// Copying lets the word lie at any address. Its bytes are taken in the machine's own order.
uint64_t Load64(const uint8_t* bytes)
{
    uint64_t word;
    memcpy(&word, bytes, sizeof(word));
    return word;
}

uint64_t Load32(const uint8_t* bytes)
{
    uint32_t word;
    memcpy(&word, bytes, sizeof(word));
    return word;
}

// Multiplication carries bits only upwards; this brings the top 17 bits back down to the lowest
// ones.
uint64_t ShiftMix(uint64_t value)
{
    return value ^ (value >> 47);
}

uint64_t Combine(uint64_t low, uint64_t high, uint64_t multiplier = kMultiplier)
{
    const uint64_t a = ShiftMix((low ^ high) * multiplier);
    return ShiftMix((high ^ a) * multiplier) * multiplier;
}

uint64_t HashUpTo16(const uint8_t* s, size_t length)
{
    // The length goes into the multiplier, so inputs with equal words but different lengths are
    // mixed differently. k2 is odd and an even number is added, so it stays odd and multiplying by
    // it loses no information.
    const uint64_t multiplier = k2 + length * 2;
    if (length >= 8)
    {
        const uint64_t a = Load64(s) + k2;
        // For 10 bytes, the two words are bytes 0 to 7 and 2 to 9.
        const uint64_t b = Load64(s + length - 8);
        return Combine(std::rotr(b, 37) * multiplier + a, (std::rotr(a, 25) + b) * multiplier, multiplier);
    }
    if (length >= 4)
        return Combine(length + (Load32(s) << 3), Load32(s + length - 4), multiplier);
    if (length > 0)
    {
        // One to three bytes are covered by the first, the middle and the last. For two bytes
        // these are s[0], s[1] and s[1]; for one byte, s[0] three times.
        const uint32_t y = s[0] + (uint32_t(s[length >> 1]) << 8);
        const uint32_t z = length + (uint32_t(s[length - 1]) << 2);
        return ShiftMix(y * k2 ^ z * k0) * k2;
    }
    // Empty input is never read, so its pointer may be null.
    return k2;
}

uint64_t Hash17To32(const uint8_t* s, size_t length)
{
    // The first 16 and the last 16 bytes are read. For 17 bytes these are 0 to 15 and 1 to 16.
    const uint64_t multiplier = k2 + length * 2;
    const uint64_t a = Load64(s) * k1;
    const uint64_t b = Load64(s + 8);
    const uint64_t c = Load64(s + length - 8) * multiplier;
    const uint64_t d = Load64(s + length - 16) * k2;
    return Combine(std::rotr(a + b, 43) + std::rotr(c, 30) + d, a + std::rotr(b + k2, 18) + c, multiplier);
}

uint64_t Hash33To64(const uint8_t* s, size_t length)
{
    // Works as for 17 to 32 bytes, but with the first 32 and the last 32 bytes, which just meet at
    // a length of 64.
    const uint64_t multiplier = k2 + length * 2;
    const uint64_t a = Load64(s) * k2;
    const uint64_t b = Load64(s + 8);
    const uint64_t c = Load64(s + length - 24);
    const uint64_t d = Load64(s + length - 32);
    const uint64_t e = Load64(s + 16) * k2;
    const uint64_t f = Load64(s + 24) * 9;
    const uint64_t g = Load64(s + length - 8);
    const uint64_t h = Load64(s + length - 16) * multiplier;
    const uint64_t u = std::rotr(a + g, 43) + (std::rotr(b, 30) + c) * 9;
    const uint64_t v = ((a + g) ^ d) + f + 1;
    const uint64_t w = __builtin_bswap64((u + v) * multiplier) + h;
    const uint64_t x = std::rotr(e + f, 42) + c;
    const uint64_t y = (__builtin_bswap64((v + w) * multiplier) + g) * multiplier;
    const uint64_t z = e + f + c;
    const uint64_t first = __builtin_bswap64((x + z) * multiplier + y) + b;
    return ShiftMix((z + first) * multiplier + d + h) * multiplier + x;
}

struct Pair
{
    uint64_t first;
    uint64_t second;
};

// Mixes 32 bytes into two words of state. It is weak by itself; the caller's multiplications and
// the final Combine do the rest.
Pair HashWeakly32(const uint8_t* s, uint64_t a, uint64_t b)
{
    const uint64_t last = Load64(s + 24);
    a += Load64(s);
    b = std::rotr(b + a + last, 21);
    const uint64_t c = a;
    a += Load64(s + 8) + Load64(s + 16);
    return {a + last, b + std::rotr(a, 44) + c};
}
} // namespace

uint64_t CityHash64(const void* bytes, size_t length)
{
    const auto* s = static_cast<const uint8_t*>(bytes);
    if (length <= 16)
        return HashUpTo16(s, length);
    if (length <= 32)
        return Hash17To32(s, length);
    if (length <= 64)
        return Hash33To64(s, length);

    // The last 64 bytes start the state; then all whole blocks before them are mixed in.
    const uint8_t* end = s + length;
    // More than 64 bytes are certain here, so reading back from the end stays inside the input.
    uint64_t x = Load64(end - 40);
    uint64_t y = Load64(end - 16) + Load64(end - 56);
    uint64_t z = Combine(Load64(end - 48) + length, Load64(end - 24));
    Pair v = HashWeakly32(end - 64, length, z);
    Pair w = HashWeakly32(end - 32, y + k1, x);
    x = x * k1 + Load64(s);
    // Subtracting one leaves out a final full block, which the start state already holds: 128
    // bytes give one round, 129 give two.
    for (size_t left = (length - 1) & ~size_t(63); left != 0; left -= 64, s += 64)
    {
        x = std::rotr(x + y + v.first + Load64(s + 8), 37) * k1;
        y = std::rotr(y + v.second + Load64(s + 48), 42) * k1;
        x ^= w.second;
        y += v.first + Load64(s + 40);
        z = std::rotr(z + w.first, 33) * k1;
        // The order matters: v takes the old w.first, so w may be replaced only afterwards.
        v = HashWeakly32(s, v.second * k1, x + w.first);
        w = HashWeakly32(s + 32, z + w.second, y + Load64(s + 16));
        std::swap(z, x);
    }
    return Combine(Combine(v.first, w.first) + ShiftMix(y) * k1 + z, Combine(v.second, w.second) + x);
}

uint64_t CityHash64WithSeed(const void* bytes, size_t length, uint64_t seed)
{
    // The hash and the seed play different parts in Combine, so the order of the pieces counts. An
    // empty piece hashes to k2 and enters as 0, but still remixes the seed.
    return Combine(CityHash64(bytes, length) - k2, seed);
}
