/*
 * Holds Metal source text that defines GLSL's type and function names, so that shader code can go
 * on using them. The text comes in two portions: a fixed base, and a table of rarer parts from
 * which GetRareParts picks by looking for trigger words in the shader code. The parts build on
 * names that the base declares, such as sampler2D, mat3 and ToMat3, so in a finished text the base
 * has to come first, then the parts, then the code that calls them. Nothing here compiles or
 * checks Metal; a mistake inside the strings shows up when a shader is built.
 */
#include "GameData/Metal/MetalLibrary.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <sstream>
#include <utility>

namespace GameData
{

// GLSL has one sampler object where Metal has an image and a sampler, so each structure pairs the
// two and texture(s, p) keeps its form. An array layer is rounded to the nearest: p.z = 1.6 reads
// layer 2. Shadow lookups take the value to compare from the last component, clamped to 0..1. A
// sampler2DRect gets its position in pixels, so x = 320 in an image 640 wide becomes 0.5. The 4x4
// inverse divides by the determinant, which must not be zero, and transposes at the end because r0
// to r3 are rows while float4x4 takes columns.
const char* const kMetalLibrary = R"(#include <metal_stdlib>
using namespace metal;

typedef float2 vec2;
typedef float3 vec3;
typedef float4 vec4;
typedef int2 ivec2;
typedef int4 ivec4;
typedef uint4 uvec4;
typedef bool3 bvec3;
typedef float4x4 mat4;
typedef float3x3 mat3;
struct sampler2D
{
    texture2d<float> image;
    sampler settings;
};
struct sampler2DArray
{
    texture2d_array<float> image;
    sampler settings;
};
struct sampler2DRect
{
    texture2d<float> image;
    sampler settings;
};
struct samplerCube
{
    texturecube<float> image;
    sampler settings;
};
struct sampler2DShadow
{
    depth2d<float> image;
    sampler settings;
};
struct samplerCubeShadow
{
    depthcube<float> image;
    sampler settings;
};
static inline float4 texture(sampler2D s, float2 p) { return s.image.sample(s.settings, p); }
static inline float4 texture(sampler2DArray s, float3 p) { return s.image.sample(s.settings, p.xy, uint(p.z + 0.5)); }
static inline float4 texture(samplerCube s, float3 p) { return s.image.sample(s.settings, p); }
static inline float texture(sampler2DShadow s, float3 p)
{
    return s.image.sample_compare(s.settings, p.xy, saturate(p.z));
}
static inline float texture(samplerCubeShadow s, float4 p)
{
    return s.image.sample_compare(s.settings, p.xyz, saturate(p.w));
}
static inline float4 textureLod(sampler2D s, float2 p, float l) { return s.image.sample(s.settings, p, level(l)); }
static inline float4 textureLod(samplerCube s, float3 p, float l) { return s.image.sample(s.settings, p, level(l)); }
static inline float4 texelFetch(sampler2D s, int2 p, int l) { return s.image.read(uint2(p), uint(l)); }
static inline float2 textureSize(sampler2DRect s) { return float2(s.image.get_width(), s.image.get_height()); }
static inline float4 texture(sampler2DRect s, float2 p) { return s.image.sample(s.settings, p / textureSize(s)); }
static inline bool3 greaterThan(float3 a, float3 b) { return a > b; }
static inline bool4 greaterThanEqual(float4 a, float4 b) { return a >= b; }
static inline bool4 lessThan(float4 a, float4 b) { return a < b; }
static inline float3 choose(float3 a, float3 b, bool3 takesSecond) { return select(a, b, takesSecond); }
static inline float3x3 ToMat3(float4x4 m) { return float3x3(m[0].xyz, m[1].xyz, m[2].xyz); }
static inline float4x4 inverse(float4x4 m)
{
    float4 a = m[0];
    float4 b = m[1];
    float4 c = m[2];
    float4 d = m[3];
    float3 s = cross(a.xyz, b.xyz);
    float3 t = cross(c.xyz, d.xyz);
    float3 u = a.xyz * b.w - b.xyz * a.w;
    float3 v = c.xyz * d.w - d.xyz * c.w;
    float scale = 1.0 / (dot(s, v) + dot(t, u));
    s = s * scale;
    t = t * scale;
    u = u * scale;
    v = v * scale;
    float4 r0 = float4(cross(b.xyz, v) + t * b.w, -dot(b.xyz, t));
    float4 r1 = float4(cross(v, a.xyz) - t * a.w, dot(a.xyz, t));
    float4 r2 = float4(cross(d.xyz, u) + s * d.w, -dot(d.xyz, s));
    float4 r3 = float4(cross(u, c.xyz) - s * c.w, dot(c.xyz, s));
    return transpose(float4x4(r0, r1, r2, r3));
}
)";

namespace
{
/// Parts of GLSL that Metal has under other names, and that few texts use. Each has the words that ask for it, and the
/// text that is added.
constexpr std::pair<const char*, const char*> kRareParts[] = {
    {"mat2 Makemat2", R"(typedef float2x2 mat2;
static inline mat2 Makemat2(float2 a, float2 b) { return mat2(a, b); }
static inline mat2 Makemat2(float a, float b, float c, float d) { return mat2(float2(a, b), float2(c, d)); }
static inline mat2 Makemat2(float a) { return Makemat2(a, 0, 0, a); }
static inline mat2 Makemat2(float3x3 m) { return mat2(m[0].xy, m[1].xy); }
static inline mat2 Makemat2(float4x4 m) { return mat2(m[0].xy, m[1].xy); }
)"},
    {"Makemat3", R"(static inline mat3 Makemat3(float3 a, float3 b, float3 c) { return mat3(a, b, c); }
static inline mat3 Makemat3(float a, float b, float c, float d, float e, float f, float g, float h, float i)
{
    return mat3(float3(a, b, c), float3(d, e, f), float3(g, h, i));
}
static inline mat3 Makemat3(float a) { return Makemat3(a, 0, 0, 0, a, 0, 0, 0, a); }
static inline mat3 Makemat3(float4x4 m) { return ToMat3(m); }
static inline mat3 ToMat3(float a) { return Makemat3(a); }
)"},
    {"Makemat4", R"(static inline mat4 Makemat4(float4 a, float4 b, float4 c, float4 d) { return mat4(a, b, c, d); }
static inline mat4 Makemat4(float a, float b, float c, float d, float e, float f, float g, float h, float i, float j,
                            float k, float l, float m, float n, float o, float p)
{
    return mat4(float4(a, b, c, d), float4(e, f, g, h), float4(i, j, k, l), float4(m, n, o, p));
}
static inline mat4 Makemat4(float a) { return Makemat4(a, 0, 0, 0, 0, a, 0, 0, 0, 0, a, 0, 0, 0, 0, a); }
static inline mat4 Makemat4(float3x3 m)
{
    return mat4(float4(m[0], 0), float4(m[1], 0), float4(m[2], 0), float4(0, 0, 0, 1));
}
)"},
    {"ivec3", "typedef int3 ivec3;\n"},
    {"uvec2", "typedef uint2 uvec2;\n"},
    {"uvec3", "typedef uint3 uvec3;\n"},
    {"bvec2", "typedef bool2 bvec2;\n"},
    {"bvec4", "typedef bool4 bvec4;\n"},
    {"all( any( bvec2 bvec3 bvec4 lessThanEqual equal( notEqual", R"(template <class T>
static inline auto greaterThan(T a, T b) { return a > b; }
template <class T>
static inline auto greaterThanEqual(T a, T b) { return a >= b; }
template <class T>
static inline auto lessThan(T a, T b) { return a < b; }
template <class T>
static inline auto lessThanEqual(T a, T b) { return a <= b; }
template <class T>
static inline auto equal(T a, T b) { return a == b; }
template <class T>
static inline auto notEqual(T a, T b) { return a != b; }
)"},
    {"floatBitsToUint", "static inline uint floatBitsToUint(float value) { return as_type<uint>(value); }\n"},
    {"floatBitsToInt", "static inline int floatBitsToInt(float value) { return as_type<int>(value); }\n"},
    {"textureSize", R"(static inline int2 textureSize(sampler2D s, int l)
{
    return int2(int(s.image.get_width(uint(l))), int(s.image.get_height(uint(l))));
}
static inline int3 textureSize(sampler2DArray s, int l)
{
    return int3(int(s.image.get_width(uint(l))), int(s.image.get_height(uint(l))), 0);
}
template <class Volume>
static inline int3 textureSize(Volume s, int l)
{
    return int3(int(s.image.get_width(uint(l))), int(s.image.get_height(uint(l))), int(s.image.get_depth(uint(l))));
}
)"},
    {"textureLod", R"(static inline float4 textureLod(sampler2DArray s, float3 p, float l)
{
    return s.image.sample(s.settings, p.xy, uint(p.z + 0.5), level(l));
}
template <class Volume>
static inline float4 textureLod(Volume s, float3 p, float l) { return s.image.sample(s.settings, p, level(l)); }
)"},
    {"texelFetch", R"(static inline float4 texelFetch(sampler2DArray s, int3 p, int l)
{
    return s.image.read(uint2(p.xy), uint(p.z), uint(l));
}
template <class Volume>
static inline float4 texelFetch(Volume s, int3 p, int l) { return s.image.read(uint3(p), uint(l)); }
)"},
    {"textureWithBias", R"(static inline float4 textureWithBias(sampler2D s, float2 p, float b)
{
    return s.image.sample(s.settings, p, bias(b));
}
static inline float4 textureWithBias(samplerCube s, float3 p, float b)
{
    return s.image.sample(s.settings, p, bias(b));
}
)"},
    {"textureProj", R"(static inline float4 textureProj(sampler2D s, float3 p) { return texture(s, p.xy / p.z); }
static inline float4 textureProj(sampler2D s, float4 p) { return texture(s, p.xy / p.w); }
)"},
    {"atan", "using metal::atan;\nstatic inline float atan(float y, float x) { return atan2(y, x); }\n"},
    {"mod", "template <class T, class U>\nstatic inline T mod(T x, U y)\n{\n    return x - y * floor(x / y);\n}\n"},
    {"inversesqrt", "template <class T>\nstatic inline T inversesqrt(T x)\n{\n    return rsqrt(x);\n}\n"},
    {"refract", R"(template <class T>
static inline T refract(T v, T n, float ratio)
{
    float d = dot(n, v);
    float k = 1 - ratio * ratio * (1 - d * d);
    return k < 0 ? T(0) : ratio * v - (ratio * d + sqrt(k)) * n;
}
)"},
    {"degrees", "template <class T>\nstatic inline T degrees(T x) { return x * 57.29577951; }\n"},
    {"radians", "template <class T>\nstatic inline T radians(T x) { return x * 0.01745329252; }\n"},
    {"sinh", "template <class T>\nstatic inline T sinh(T x) { return (exp(x) - exp(-x)) / 2; }\n"},
    {"cosh", "template <class T>\nstatic inline T cosh(T x) { return (exp(x) + exp(-x)) / 2; }\n"},
    {"tanh", R"(template <class T>
static inline T tanh(T x)
{
    T e = exp(-2 * abs(x));
    return sign(x) * (1 - e) / (1 + e);
}
)"},
    {"faceforward", R"(template <class T>
static inline T faceforward(T n, T v, T side) { return dot(side, v) < 0 ? n : -n; }
)"},
    {"inverse", R"(static inline float2x2 inverse(float2x2 m)
{
    float scale = 1.0 / (m[0].x * m[1].y - m[1].x * m[0].y);
    return float2x2(float2(m[1].y, -m[0].y) * scale, float2(-m[1].x, m[0].x) * scale);
}
static inline float3x3 inverse(float3x3 m)
{
    float3 a = cross(m[1], m[2]);
    float scale = 1.0 / dot(m[0], a);
    return transpose(float3x3(a * scale, cross(m[2], m[0]) * scale, cross(m[0], m[1]) * scale));
}
)"},
    {"determinant", R"(static inline float determinant(float2x2 m) { return m[0].x * m[1].y - m[1].x * m[0].y; }
static inline float determinant(float3x3 m) { return dot(m[0], cross(m[1], m[2])); }
)"},
    {"outerProduct", R"(static inline float2x2 outerProduct(float2 a, float2 b) { return float2x2(a * b.x, a * b.y); }
static inline float3x3 outerProduct(float3 a, float3 b) { return float3x3(a * b.x, a * b.y, a * b.z); }
)"},
    {"isnan", "template <class T>\nstatic inline auto isnan(T x) { return x != x; }\n"},
    {"isinf", "template <class T>\nstatic inline auto isinf(T x) { return abs(x) > T(3.402823466e38); }\n"},
    {"roundEven", "template <class T>\nstatic inline T roundEven(T x) { return rint(x); }\n"},
    {"modf", R"(template <class T>
static inline T modf(T x, thread T& whole)
{
    whole = trunc(x);
    return x - whole;
}
)"},
    {"uintBitsToFloat", "static inline float uintBitsToFloat(uint bits) { return as_type<float>(bits); }\n"},
    {"intBitsToFloat", "static inline float intBitsToFloat(int bits) { return as_type<float>(bits); }\n"},
    {"unpackUnorm4x8", R"(static inline float4 unpackUnorm4x8(uint c)
{
    return float4(c & 255, c >> 8 & 255, c >> 16 & 255, c >> 24) / 255;
}
)"},
    {"packUnorm4x8", R"(static inline uint packUnorm4x8(float4 c)
{
    uint4 v = uint4(round(saturate(c) * 255));
    return v.x | v.y << 8 | v.z << 16 | v.w << 24;
}
)"},
    {"textureOffset", R"(static inline float4 textureOffset(sampler2D s, float2 p, int2 o)
{
    return texture(s, p + float2(o) / float2(s.image.get_width(), s.image.get_height()));
}
)"},
    {"textureGrad", R"(static inline float4 textureGrad(sampler2D s, float2 p, float2 x, float2 y)
{
    float2 size = float2(s.image.get_width(), s.image.get_height());
    float2 a = x * size;
    float2 b = y * size;
    return textureLod(s, p, 0.5 * log2(max(dot(a, a), dot(b, b))));
}
)"},
    {"isFalse", "template <class T>\nstatic inline T isFalse(T v) { return v == T(false); }\n"},
    {"dFdx dFdy", "template <class T>\nstatic inline T dFdx(T v) { return dfdx(v); }\n"
                  "template <class T>\nstatic inline T dFdy(T v) { return dfdy(v); }\n"},
    {"sampler3D", R"(struct sampler3D
{
    texture3d<float> image;
    sampler settings;
};
static inline float4 texture(sampler3D s, float3 p) { return s.image.sample(s.settings, p); }
)"},
    {"usampler2D", "static inline uint4 texelFetch(texture2d<uint> t, int2 p, int l) { return t.read(uint2(p), "
                   "uint(l)); }\n"},
    {"imageStore", R"(static inline void imageStore(texture2d<float, access::write> t, int2 p, float4 c)
{
    t.write(c, uint2(p));
}
)"},
    {"image2DArray", R"(static inline void imageStore(texture2d_array<float, access::write> t, int3 p, float4 c)
{
    t.write(c, uint2(p.xy), uint(p.z));
}
)"},
    {"image3D", R"(static inline void imageStore(texture3d<float, access::write> t, int3 p, float4 c)
{
    t.write(c, uint3(p));
}
)"},
    {"atomicMin", R"(static inline uint atomicMin(device uint& value, uint other)
{
    return atomic_fetch_min_explicit((device atomic_uint*)&value, other, memory_order_relaxed);
}
)"},
    {"atomicMax", R"(static inline uint atomicMax(device uint& value, uint other)
{
    return atomic_fetch_max_explicit((device atomic_uint*)&value, other, memory_order_relaxed);
}
)"}};

// Tells whether the text has the word as a whole identifier, not as a piece of a longer one. So
// "mod" is not found in "modf(x, y)", nor "inverse" in "inversesqrt(x)", nor "sampler3D" in
// "usampler3D". Without this, code would get parts that it doesn't use. The search is plain and
// case-sensitive: a word in a comment counts too, and "all (" with a space doesn't match "all(".
// The word must not be empty, since its last character is read and its length moves the search on;
// words split at white space meet that.
bool HasWord(const std::string& text, const std::string& word)
{
    // True if the character at this place would make the identifier longer. The range check comes
    // first and covers both ends: after the last character the place equals the size, and before
    // the first one 0 - 1 wraps round to the largest size_t. Both give false, so a word at the
    // very start or end of the text still counts as whole.
    const auto continues = [&](size_t at) { return at < text.size() && (isalnum(text[at]) || text[at] == '_'); };
    // A word that ends in "(" is checked on its left side only, because what follows is the
    // argument: in "all(lessThan(a, b))" the letter "l" after "all(" must not rule the match out.
    // The left side still matters, so "wall(" is no match for "all(". When a place fails, the
    // search goes on behind it, as a later one may fit: in "modf(a, b) + mod(c, d)" the first
    // "mod" is turned down for its "f", and the second is accepted.
    for (size_t at = 0; (at = text.find(word, at)) != text.npos; at += word.size())
        if (!continues(at - 1) && (word.back() == '(' || !continues(at + word.size())))
            return true;
    return false;
}

} // namespace

// Looks only at the code it gets, not at the parts it adds. A part must therefore manage with
// Metal's own names and kMetalLibrary; if a new part needs another one, its trigger words have to
// be added to that other part as well. The code should come without kMetalLibrary, whose own text
// contains textureSize, textureLod, texelFetch and inverse and would ask for those parts each
// time. Code that uses no trigger word gives an empty string.
std::string GetRareParts(const std::string& code)
{
    std::string text;
    // Parts are added in the order of the table, whatever the order of use in the code, so the
    // same set of words gives the same text. Some parts add overloads to names that the base
    // already has. The templates for lessThan and its like can stand beside the base's float4
    // version, because overload resolution prefers a plain function to a template when both fit
    // equally well.
    for (const auto& [words, part] : kRareParts)
    {
        // The words are separated by white space, so a trigger can't contain a space itself: "mat2
        // Makemat2" means either of two words, not a phrase.
        std::istringstream stream(words);
        // One word is enough, and the part is added once however many match. Code with both dFdx
        // and dFdy gets their shared part a single time; adding it per word would define the same
        // functions twice, which Metal refuses. The empty braces become a default-made
        // istream_iterator, which marks the end of the stream.
        if (std::any_of(std::istream_iterator<std::string>(stream), {},
                        [&](const std::string& word) { return HasWord(code, word); }))
            text += part;
    }
    return text;
}

} // namespace GameData
