#pragma once

#include "Host/Gpu/Memory/Half.h"
#include "Host/Gpu/Raster/TextureSampler.h"
#include "Host/Gpu/Shaders/Invocation.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <concepts>

/// What shader texts may use, under the names that they know: a part of their language's library, for shaders of our
/// own. Swizzles such as `color.rgb` have become `color.at<0, 1, 2>()` by then, those that are written to `set<...>()`.
namespace metal
{
/// A float of 16 bits. It is computed with as a float.
struct half
{
    uint16_t bits;

    // Leaves the bits unset. It has to stay trivial, or the unions in VecMembers could not be
    // default-constructed with halves in them.
    half() = default;
    // Restricted to arithmetic types, so that a half made from a half copies its bits instead of
    // being converted twice. Integers and doubles become floats first.
    template <class T>
    requires std::is_arithmetic_v<T>
    constexpr half(T value) : bits(Host::Gpu::FloatToHalf(float(value))) {}
    // Being implicit, this makes `a + b` of two halves a sum of floats. The result is rounded to
    // 16 bits only once it is stored in a half again.
    constexpr operator float() const { return Host::Gpu::HalfToFloat(bits); }
    half& operator+=(float value) { return *this = *this + value; }
    half& operator-=(float value) { return *this = *this - value; }
    half& operator*=(float value) { return *this = *this * value; }
    half& operator/=(float value) { return *this = *this / value; }
};
using uchar = uint8_t;
using ushort = uint16_t;
using uint = uint32_t;

template <class T, int N>
struct vec;

// Whatever is not a vec counts as one component, half included.
template <class T>
constexpr int kWidth = 1;
template <class T, int N>
constexpr int kWidth<vec<T, N>> = N;

template <class T>
concept Scalar = std::is_arithmetic_v<T> || std::same_as<T, half>;

/// The type in which components are computed.
template <class T>
using Wide = std::conditional_t<std::same_as<T, half>, float, T>;

// Declared for all widths but defined for 2, 3 and 4, so a vector of one component does not
// compile. The unions give a component its two names, as in x and r.
template <class T, int N>
struct VecMembers;
template <class T>
struct alignas(2 * sizeof(T)) VecMembers<T, 2>
{
    union
    {
        T x, r;
    };
    union
    {
        T y, g;
    };
};
// Aligned like four components, so a float3 takes 16 bytes and the last 4 are padding. Arrays of
// float3 in buffers depend on this stride.
template <class T>
struct alignas(4 * sizeof(T)) VecMembers<T, 3>
{
    union
    {
        T x, r;
    };
    union
    {
        T y, g;
    };
    union
    {
        T z, b;
    };
};
template <class T>
struct alignas(4 * sizeof(T)) VecMembers<T, 4>
{
    union
    {
        T x, r;
    };
    union
    {
        T y, g;
    };
    union
    {
        T z, b;
    };
    union
    {
        T w, a;
    };
};

/// Some of a vector's components, to be written.
template <class T, int N, int... I>
struct Components
{
    // Refers to the vector itself, so it must not outlive it. It is meant to be assigned to at
    // once.
    vec<T, N>& whole;

    template <class Function>
    void Change(const vec<T, sizeof...(I)>& values, const Function& function)
    {
        // The fold runs from left to right, so the order of the indices decides which value goes
        // where: `v.set<2, 0>() = float2(5, 7)` puts 5 into z and 7 into x. Results are converted
        // back to T on the way in, so uchar 250 + 10 is stored as 4.
        int next = 0;
        ((whole[I] = function(whole[I], values[next++])), ...);
    }
    void operator=(const vec<T, sizeof...(I)>& v)
    {
        Change(v, [](T, T b) { return b; });
    }
    void operator+=(const vec<T, sizeof...(I)>& v)
    {
        Change(v, [](T a, T b) { return a + b; });
    }
    void operator-=(const vec<T, sizeof...(I)>& v)
    {
        Change(v, [](T a, T b) { return a - b; });
    }
    void operator*=(const vec<T, sizeof...(I)>& v)
    {
        Change(v, [](T a, T b) { return a * b; });
    }
    void operator/=(const vec<T, sizeof...(I)>& v)
    {
        Change(v, [](T a, T b) { return a / b; });
    }
};

// clang-format off
#define VECTOR_OPERATOR(op)                                                                                            \
    friend vec operator op(const vec& a, const vec& b) { vec v; for (int i = 0; i < N; ++i) v[i] = a[i] op b[i]; return v; } \
    vec& operator op##=(const vec& b) { return *this = *this op b; }
#define VECTOR_COMPARISON(op)                                                                                          \
    friend vec<bool, N> operator op(const vec& a, const vec& b) { vec<bool, N> v; for (int i = 0; i < N; ++i) v[i] = a[i] op b[i]; return v; }
// clang-format on

template <class T, int N>
struct vec : VecMembers<T, N>
{
    // Leaves the components unset, as the functions below do before they fill a result.
    vec() = default;

    /// One value for all components.
    template <Scalar S>
    vec(S value)
    {
        // The constructor is implicit, and the operators are friends, not templates of their own.
        // Together this lets a scalar stand on either side, as in `2 * v` or `v + 1`.
        for (int i = 0; i < N; ++i)
            (*this)[i] = T(value);
    }
    template <class S>
    explicit vec(const vec<S, N>& other)
    {
        // Converts like a cast, so 2.75 becomes 2 as an int. It is explicit to keep vectors of
        // different types from mixing unnoticed.
        for (int i = 0; i < N; ++i)
            (*this)[i] = T(other[i]);
    }
    /// Scalars and vectors, one after the other.
    template <class First, class Second, class... Others>
    vec(const First& first, const Second& second, const Others&... others)
    {
        // The widths must add up exactly: float4(float2, 0, 1) has 2 + 1 + 1 = 4. Too few or too
        // many components fail to compile.
        static_assert(kWidth<First> + kWidth<Second> + (kWidth<Others> + ... + 0) == N);
        // Append moves this on by the width of what it wrote, so the calls have to stay in the
        // order of the arguments.
        int place = 0;
        Append(place, first);
        Append(place, second);
        (Append(place, others), ...);
    }

    // Counts on from x, which requires VecMembers to keep its components in order and without
    // gaps. The index is not checked.
    T& operator[](int i) { return (&this->x)[i]; }
    const T& operator[](int i) const { return (&this->x)[i]; }

    template <int... I>
    vec<T, sizeof...(I)> at() const
    {
        // Returns a copy. That is why `v.set<0, 1>() = v.at<1, 0>()` swaps two components and does
        // not overwrite one before it is read.
        return vec<T, sizeof...(I)>((*this)[I]...);
    }
    template <int... I>
    Components<T, N, I...> set()
    {
        return {*this};
    }

    VECTOR_OPERATOR(+)
    VECTOR_OPERATOR(-)
    VECTOR_OPERATOR(*)
    VECTOR_OPERATOR(/)
    VECTOR_OPERATOR(%)
    VECTOR_OPERATOR(&)
    VECTOR_OPERATOR(|)
    VECTOR_OPERATOR(^)
    VECTOR_OPERATOR(<<)
    VECTOR_OPERATOR(>>)
    VECTOR_COMPARISON(==)
    VECTOR_COMPARISON(!=)
    VECTOR_COMPARISON(<)
    VECTOR_COMPARISON(<=)
    VECTOR_COMPARISON(>)
    VECTOR_COMPARISON(>=)
    friend vec operator-(const vec& a) { return vec(T(0)) - a; }

private:
    template <Scalar S>
    void Append(int& place, S value)
    {
        (*this)[place++] = T(value);
    }
    template <class S, int M>
    void Append(int& place, const vec<S, M>& values)
    {
        for (int i = 0; i < M; ++i)
            (*this)[place++] = T(values[i]);
    }
};
#undef VECTOR_OPERATOR
#undef VECTOR_COMPARISON

#define VECTOR_TYPES(type)                                                                                             \
    using type##2 = vec<type, 2>;                                                                                      \
    using type##3 = vec<type, 3>;                                                                                      \
    using type##4 = vec<type, 4>
VECTOR_TYPES(float);
VECTOR_TYPES(half);
VECTOR_TYPES(int);
VECTOR_TYPES(uint);
VECTOR_TYPES(short);
VECTOR_TYPES(ushort);
VECTOR_TYPES(char);
VECTOR_TYPES(uchar);
VECTOR_TYPES(bool);
#undef VECTOR_TYPES

/// Three floats without room behind them.
struct packed_float3
{
    // An array of these advances by 12 bytes per element, where float3 advances by 16. For
    // arithmetic it converts to float3 and back.
    float x, y, z;
    packed_float3() = default;
    packed_float3(const float3& v) : x(v.x), y(v.y), z(v.z) {}
    operator float3() const { return float3(x, y, z); }
};

/// If one of two values is NaN, min and max return the other.
template <class T>
constexpr bool IsNaN(T x)
{
    // A half is no floating-point type to the standard library and would be reported as not NaN.
    // The functions below pass values of type Wide, where a half is a float already.
    if constexpr (std::is_floating_point_v<T>)
        return x != x;
    return false;
}

// --- Functions that work on each component. The first argument tells the type. ---

// clang-format off
#define ELEMENT_FUNCTION_1(name, result)                                                                               \
    template <Scalar T> T name(T a) { const Wide<T> x = a; return T(result); }                                                              \
    template <class T, int N> vec<T, N> name(const vec<T, N>& x) { vec<T, N> v; for (int i = 0; i < N; ++i) v[i] = name(x[i]); return v; }
// std::type_identity_t keeps the later arguments out of type deduction. So `max(x, 0)` with a
// float x converts the 0 to float, and `max(v, 0)` spreads it over a vector. A half is widened,
// computed and rounded once at the end. The vector form calls the scalar one for each component.
#define ELEMENT_FUNCTION_2(name, result)                                                                               \
    template <Scalar T> T name(T a, std::type_identity_t<T> b) { const Wide<T> x = a, y = b; return T(result); }                                   \
    template <class T, int N> vec<T, N> name(const vec<T, N>& x, const std::type_identity_t<vec<T, N>>& y)             \
    { vec<T, N> v; for (int i = 0; i < N; ++i) v[i] = name(x[i], y[i]); return v; }
#define ELEMENT_FUNCTION_3(name, result)                                                                               \
    template <Scalar T> T name(T a, std::type_identity_t<T> b, std::type_identity_t<T> c)                              \
    { const Wide<T> x = a, y = b, z = c; return T(result); }        \
    template <class T, int N> vec<T, N> name(const vec<T, N>& x, const std::type_identity_t<vec<T, N>>& y, const std::type_identity_t<vec<T, N>>& z) \
    { vec<T, N> v; for (int i = 0; i < N; ++i) v[i] = name(x[i], y[i], z[i]); return v; }

// The order of the comparisons settles NaN, for which they are all false: saturate gives 0, clamp
// gives the lower bound, and min and max give the other value. round takes halves away from zero
// and rint, in the default rounding mode, to the even neighbour, so 2.5 gives 3 and 2. fract
// subtracts the floor, so -0.25 gives 0.75. step has the edge first and gives 1 on the edge
// itself.
ELEMENT_FUNCTION_1(abs, x < 0 ? -x : x)
ELEMENT_FUNCTION_1(sign, x > 0 ? 1 : x < 0 ? -1 : 0)
ELEMENT_FUNCTION_1(floor, std::floor(float(x)))
ELEMENT_FUNCTION_1(ceil, std::ceil(float(x)))
ELEMENT_FUNCTION_1(trunc, std::trunc(float(x)))
ELEMENT_FUNCTION_1(round, std::round(float(x)))
ELEMENT_FUNCTION_1(rint, std::rint(float(x)))
ELEMENT_FUNCTION_1(fract, x - std::floor(float(x)))
ELEMENT_FUNCTION_1(sqrt, std::sqrt(float(x)))
ELEMENT_FUNCTION_1(rsqrt, 1 / std::sqrt(float(x)))
ELEMENT_FUNCTION_1(exp, std::exp(float(x)))
ELEMENT_FUNCTION_1(exp2, std::exp2(float(x)))
ELEMENT_FUNCTION_1(log, std::log(float(x)))
ELEMENT_FUNCTION_1(log2, std::log2(float(x)))
ELEMENT_FUNCTION_1(sin, std::sin(float(x)))
ELEMENT_FUNCTION_1(cos, std::cos(float(x)))
ELEMENT_FUNCTION_1(tan, std::tan(float(x)))
ELEMENT_FUNCTION_1(asin, std::asin(float(x)))
ELEMENT_FUNCTION_1(acos, std::acos(float(x)))
ELEMENT_FUNCTION_1(atan, std::atan(float(x)))
ELEMENT_FUNCTION_1(saturate, x > 0 ? (x < 1 ? x : 1) : 0)
ELEMENT_FUNCTION_2(min, y < x || IsNaN(x) ? y : x)
ELEMENT_FUNCTION_2(max, x < y || IsNaN(x) ? y : x)
ELEMENT_FUNCTION_2(pow, std::pow(float(x), float(y)))
ELEMENT_FUNCTION_2(powr, std::pow(float(x), float(y)))
ELEMENT_FUNCTION_2(fmod, std::fmod(float(x), float(y)))
ELEMENT_FUNCTION_2(atan2, std::atan2(float(x), float(y)))
ELEMENT_FUNCTION_2(step, y < x ? 0 : 1)
ELEMENT_FUNCTION_3(clamp, x < y || IsNaN(x) ? y : x > z ? z : x)
ELEMENT_FUNCTION_3(mix, x + (y - x) * z)
ELEMENT_FUNCTION_3(fma, x * y + z)
#undef ELEMENT_FUNCTION_1
#undef ELEMENT_FUNCTION_2
#undef ELEMENT_FUNCTION_3
// clang-format on

template <class T>
T smoothstep(std::type_identity_t<T> low, std::type_identity_t<T> high, T x)
{
    // T comes from x alone, so the bounds may be plain numbers. With low 0, high 2 and x 0.5, t is
    // 0.25 and the result 0.0625 * 2.5 = 0.15625. If floats low and high are equal, the division
    // gives an infinity or NaN, which saturate turns into 1 or 0.
    const T t = saturate(T((x - low) / (high - low)));
    return t * t * (T(3) - T(2) * t);
}

template <class T, int N>
T dot(const vec<T, N>& a, const std::type_identity_t<vec<T, N>>& b)
{
    // Adds up in the wide type, so that halves are rounded once at the end and not after each
    // term.
    Wide<T> sum = 0;
    for (int i = 0; i < N; ++i)
        sum += a[i] * b[i];
    return T(sum);
}
template <class T, int N>
T length(const vec<T, N>& v)
{
    return sqrt(dot(v, v));
}
template <class T, int N>
T distance(const vec<T, N>& a, const std::type_identity_t<vec<T, N>>& b)
{
    return length(a - b);
}
template <class T, int N>
vec<T, N> normalize(const vec<T, N>& v)
{
    // Needs a vector other than zero: for zero, rsqrt gives infinity, and 0 times infinity is NaN.
    return v * rsqrt(dot(v, v));
}
template <class T, int N>
vec<T, N> reflect(const vec<T, N>& v, const std::type_identity_t<vec<T, N>>& normal)
{
    // Assumes that the normal has length 1. For v (1, -1) and normal (0, 1) the dot product is -1,
    // so twice the normal is added and the result is (1, 1).
    return v - normal * T(2 * dot(normal, v));
}
template <class T>
vec<T, 3> cross(const vec<T, 3>& a, const std::type_identity_t<vec<T, 3>>& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

template <int N>
bool any(const vec<bool, N>& v)
{
    // Indices counted from the end cover widths 2 to 4 without a loop. With N = 3, N - 2 is 1,
    // which is merely looked at twice; with N = 4 it is 2, the component that would otherwise be
    // missed.
    return v[0] || v[1] || (N > 2 && v[N - 2]) || v[N - 1];
}
template <int N>
bool all(const vec<bool, N>& v)
{
    return v[0] && v[1] && v[N - 2] && v[N - 1];
}
// A true condition picks from b, the second argument, which is the reverse of the order in
// `condition ? a : b`.
template <class T, int N>
vec<T, N> select(const vec<T, N>& a, const vec<T, N>& b, const vec<bool, N>& condition)
{
    vec<T, N> v;
    for (int i = 0; i < N; ++i)
        v[i] = condition[i] ? b[i] : a[i];
    return v;
}
template <Scalar T>
T select(T a, std::type_identity_t<T> b, bool condition)
{
    return condition ? b : a;
}
template <class To, class From>
To as_type(const From& value)
{
    // Keeps the bits and changes the type, so 1.0F becomes 0x3F800000 as a uint. Types of
    // different sizes do not compile.
    return std::bit_cast<To>(value);
}

// --- Matrices: columns of rows ---

template <class T, int Columns, int Rows>
struct matrix
{
    // The first index is the column: m[3][0] is the top of the fourth column. Columns have the
    // alignment of their vectors, so a float4x3 takes 4 * 16 bytes.
    vec<T, Rows> columns[Columns];

    matrix() = default;
    // Takes exactly one vector for each column, not for each row.
    template <class... Vectors>
    requires(sizeof...(Vectors) == Columns) matrix(const Vectors&... vectors) : columns{vectors...} {}

    vec<T, Rows>& operator[](int i) { return columns[i]; }
    const vec<T, Rows>& operator[](int i) const { return columns[i]; }

    friend vec<T, Rows> operator*(const matrix& m, const vec<T, Columns>& v)
    {
        // Adds the columns, weighted by the components of v. With a float4x4, the last column is
        // thus added in full when w is 1 and left out when w is 0.
        vec<T, Rows> sum = m[0] * v[0];
        for (int i = 1; i < Columns; ++i)
            sum += m[i] * v[i];
        return sum;
    }
    // Treats v as a row: each result is its dot product with one column. For a square matrix this
    // equals transpose(m) * v.
    friend vec<T, Columns> operator*(const vec<T, Rows>& v, const matrix& m)
    {
        vec<T, Columns> result;
        for (int i = 0; i < Columns; ++i)
            result[i] = dot(v, m[i]);
        return result;
    }
    template <int Others>
    friend matrix<T, Others, Rows> operator*(const matrix& a, const matrix<T, Others, Columns>& b)
    {
        matrix<T, Others, Rows> result;
        // Transforms the columns of b by a, so `(a * b) * v` applies b first and then a. The types
        // make sure that b has as many rows as a has columns.
        for (int i = 0; i < Others; ++i)
            result[i] = a * b[i];
        return result;
    }
};
using float2x2 = matrix<float, 2, 2>;
using float3x3 = matrix<float, 3, 3>;
using float4x4 = matrix<float, 4, 4>;
using float4x3 = matrix<float, 4, 3>;
using float3x4 = matrix<float, 3, 4>;

template <class T, int N>
matrix<T, N, N> transpose(const matrix<T, N, N>& m)
{
    matrix<T, N, N> result;
    for (int i = 0; i < N; ++i)
        for (int k = 0; k < N; ++k)
            result[i][k] = m[k][i];
    return result;
}

// --- Patches ---

template <class T>
struct patch_control_point
{
    // Points to control points that are owned elsewhere. The index is not compared with count.
    const T* points;
    uint count;

    const T& operator[](int i) const { return points[i]; }
    uint size() const { return count; }
};

// --- Fragments ---

inline void discard_fragment()
{
    // Just leaves a mark. The shader text goes on after the call, so slopes requested later still
    // keep their place in the sequence.
    Host::Gpu::Invocation::t_Current->isDiscarded = true;
}

template <class T>
Host::Gpu::Invocation::Slopes GetSlopes(const T& value)
{
    // Components beyond the width of T stay 0. However wide the value is, this makes one request,
    // and the request's place in the sequence is what pairs it with the values of the neighbouring
    // pixels. A shader must therefore ask in the same order for all three pixels.
    Host::Gpu::Float4 all = {};
    if constexpr (kWidth<T> == 1)
        all[0] = value;
    else
        for (int i = 0; i < kWidth<T>; ++i)
            all[i] = value[i];
    return Host::Gpu::Invocation::t_Current->GetSlopes(all);
}
// The way back from GetSlopes: takes as many floats as T is wide and ignores the rest.
template <class T>
T FromFloats(const Host::Gpu::Float4& values)
{
    if constexpr (kWidth<T> == 1)
        return T(values[0]);
    else
    {
        T v;
        for (int i = 0; i < kWidth<T>; ++i)
            v[i] = values[i];
        return v;
    }
}
template <class T>
T dfdx(const T& value)
{
    return FromFloats<T>(GetSlopes(value).x);
}
template <class T>
T dfdy(const T& value)
{
    return FromFloats<T>(GetSlopes(value).y);
}
template <class T>
T fwidth(const T& value)
{
    // One request serves both directions. Calling dfdx and dfdy instead would make two.
    const auto slopes = GetSlopes(value);
    return abs(FromFloats<T>(slopes.x)) + abs(FromFloats<T>(slopes.y));
}

// --- Textures ---

enum class address
{
    clamp_to_edge,
    repeat,
    mirrored_repeat
};
// Cast by number to SamplerFilter in sampler::Set, so the order here has to match that enum. The
// same holds for mip_filter and compare_func with theirs, while address is translated name by
// name.
enum class filter
{
    nearest,
    linear
};
enum class mip_filter
{
    none,
    nearest,
    linear
};
enum class coord
{
    normalized,
    pixel
};
enum class compare_func
{
    never,
    less,
    equal,
    less_equal,
    greater,
    not_equal,
    greater_equal,
    always
};

// Comes either from a bound sampler's settings or from constants in the shader text, such as
// `sampler(filter::linear, address::repeat)`. The constants may stand in any order, since the type
// of each picks its Set. What is not named keeps the default from SamplerSettings, and if a kind
// is given twice, the later one wins.
struct sampler : Host::Gpu::SamplerSettings
{
    sampler(const Host::Gpu::SamplerSettings& settings) : SamplerSettings(settings) {}
    template <class... Settings>
    constexpr sampler(Settings... settings)
    {
        (Set(settings), ...);
    }

private:
    constexpr void Set(address mode)
    {
        using Mode = Host::Gpu::SamplerAddressMode;
        // One mode is applied to all axes.
        for (Mode& own : addressModes)
            own = mode == address::repeat            ? Mode::Repeat
                  : mode == address::mirrored_repeat ? Mode::MirrorRepeat
                                                     : Mode::ClampToEdge;
    }
    constexpr void Set(filter filter) { minFilter = magFilter = Host::Gpu::SamplerFilter(filter); }
    constexpr void Set(mip_filter filter) { mipFilter = Host::Gpu::SamplerMipFilter(filter); }
    constexpr void Set(coord coordinates) { isNormalized = coordinates == coord::normalized; }
    constexpr void Set(compare_func function) { compareFunction = Host::Gpu::CompareFunction(function); }
};

// Texture has the same methods whatever the access: the types below accept the argument but do not
// act on it.
enum class access
{
    sample,
    read,
    write,
    read_write
};

// A type of its own, like bias, so that a level cannot be taken for a slice or a plain number when
// an overload of sample is chosen.
struct level
{
    explicit level(float value) : value(value) {}
    float value;
};
struct bias
{
    explicit bias(float value) : value(value) {}
    float value;
};

/// What all kinds of textures have in common. `Dimensions` counts a point's coordinates; arrays have a slice beside.
template <class T, int Dimensions, bool IsArray, bool IsCube = false>
class Texture
{
public:
    using Result = vec<T, 4>;
    using Point = vec<float, Dimensions>;
    // A cube is sampled with a direction of three coordinates, but a pixel on one of its faces has
    // two.
    static constexpr int kPixelWidth = IsCube ? 2 : Dimensions;
    using Pixel = std::conditional_t<kPixelWidth == 1, uint, vec<uint, kPixelWidth == 1 ? 2 : kPixelWidth>>;

    explicit Texture(Host::Gpu::SoftwareTexture* texture) : m_Texture(texture) {}

    // Finds its level from slopes, so it belongs in fragment functions. Other functions should
    // give a level, which needs no neighbouring pixels.
    Result sample(const sampler& s, const Point& point) const requires(!IsArray)
    {
        return Sample(s, Locate(point, 0), FindLevel(point));
    }
    Result sample(const sampler& s, const Point& point, level l) const requires(!IsArray)
    {
        return Sample(s, Locate(point, 0), l.value);
    }
    // The bias is added to the level that was found, so 1 moves to a level of half the size.
    Result sample(const sampler& s, const Point& point, bias b) const requires(!IsArray)
    {
        return Sample(s, Locate(point, 0), FindLevel(point) + b.value);
    }
    Result sample(const sampler& s, const Point& point, uint slice) const requires(IsArray)
    {
        return Sample(s, Locate(point, slice), FindLevel(point));
    }
    Result sample(const sampler& s, const Point& point, uint slice, level l) const requires(IsArray)
    {
        return Sample(s, Locate(point, slice), l.value);
    }
    // Does not look for a level: the point keeps the one that Locate leaves in it.
    float sample_compare(const sampler& s, const Point& point, float reference) const requires(!IsArray)
    {
        return CompareTexture(m_Texture, s, Locate(point, 0), reference);
    }

    Result read(const Pixel& pixel, uint lod = 0) const requires(!IsArray)
    {
        return ToResult(ReadPixel(m_Texture, ToOrigin(pixel), 0, lod));
    }
    // The slice comes before the level. `read(pixel, 2)` therefore means slice 2 here, but level 2
    // in a texture that is no array.
    Result read(const Pixel& pixel, uint slice, uint lod = 0) const requires(IsArray)
    {
        return ToResult(ReadPixel(m_Texture, ToOrigin(pixel), slice, lod));
    }
    // Const because the handle itself does not change, just the texture behind it.
    void write(const Result& color, const Pixel& pixel, uint lod = 0) const requires(!IsArray)
    {
        WritePixel(m_Texture, ToOrigin(pixel), 0, lod, ToColor(color));
    }
    void write(const Result& color, const Pixel& pixel, uint slice, uint lod = 0) const requires(IsArray)
    {
        WritePixel(m_Texture, ToOrigin(pixel), slice, lod, ToColor(color));
    }

    // Without a texture, the sizes and the number of levels are 0.
    uint get_width(uint lod = 0) const { return m_Texture ? m_Texture->GetLevelSize(lod).width : 0; }
    uint get_height(uint lod = 0) const { return m_Texture ? m_Texture->GetLevelSize(lod).height : 0; }
    uint get_depth(uint lod = 0) const { return m_Texture ? m_Texture->GetLevelSize(lod).depth : 0; }
    uint get_num_mip_levels() const { return m_Texture ? m_Texture->GetMipmapLevelCount() : 0; }

private:
    static Host::Gpu::TexturePoint Locate(const Point& point, uint slice)
    {
        if constexpr (IsCube)
        {
            Host::Gpu::TexturePoint place = Host::Gpu::FindCubePoint({point.x, point.y, point.z});
            // A cube takes six slices, one for each face. FindCubePoint has set the face, and
            // whole cubes are added to it: cube 2 would begin at slice 12.
            place.slice += slice * 6;
            return place;
        }
        else
        {
            Host::Gpu::TexturePoint place = {{}, slice};
            for (int i = 0; i < Dimensions; ++i)
                place.coordinates[i] = point[i];
            return place;
        }
    }
    /// Finds the level from how fast the point moves from pixel to pixel.
    float FindLevel(const Point& point) const
    {
        // Returns before any slopes are requested. This keeps the sequence intact because the
        // neighbouring pixels' runs see the same texture and skip the request too.
        if (!m_Texture || m_Texture->GetMipmapLevelCount() == 1)
            return 0;
        Point place = point;
        // Brings the largest component to 1 or -1, so that the slopes measure movement on the
        // cube's surface and not the length of the direction. The small number avoids a division
        // by zero.
        if constexpr (IsCube) // directions of any length
            place = point / std::max({std::abs(point.x), std::abs(point.y), std::abs(point.z), 1e-12F});
        const auto slopes = GetSlopes(place);
        const float sizes[] = {float(get_width()), float(get_height()), float(get_depth())};
        float x = 0;
        float y = 0;
        for (int i = 0; i < Dimensions; ++i)
        {
            // On that surface a face reaches from -1 to 1, so one unit covers half of its width in
            // pixels.
            const float size = IsCube ? sizes[0] / 2 : sizes[i];
            x += slopes.x[i] * slopes.x[i] * size * size;
            y += slopes.y[i] * slopes.y[i] * size * size;
        }
        // x and y are squared distances in pixels of level 0, and half the logarithm of a square
        // is the logarithm of its root. If a texture 256 wide moves by 1/64 per pixel, that is 4
        // pixels, squared 16, and the level is 2. The faster direction counts. The small number
        // keeps the logarithm finite when nothing moves; the level is then about -20.
        return 0.5F * std::log2(std::max({x, y, 1e-12F}));
    }
    Result Sample(const sampler& s, Host::Gpu::TexturePoint point, float lod) const
    {
        point.level = lod;
        return ToResult(SampleTexture(m_Texture, s, point));
    }

    // T decides how a component is read: a uint cuts off the fraction, a half rounds.
    static Result ToResult(const Host::Gpu::Color& color)
    {
        return Result(T(color[0]), T(color[1]), T(color[2]), T(color[3]));
    }
    static Host::Gpu::Color ToColor(const Result& color)
    {
        // A double holds any 32-bit integer exactly, while a float would begin to round beyond
        // 16777216.
        return {double(color.x), double(color.y), double(color.z), double(color.w)};
    }
    static Host::Gpu::Origin ToOrigin(const Pixel& pixel)
    {
        // Coordinates that the texture does not have are 0.
        if constexpr (kPixelWidth == 1)
            return {pixel, 0, 0};
        else
            return {pixel[0], pixel[1], kPixelWidth == 3 ? pixel[kPixelWidth - 1] : 0};
    }

    // Not owned: the texture has to outlive the shader's run.
    Host::Gpu::SoftwareTexture* m_Texture;
};

template <class T, access = access::sample>
struct texture2d : Texture<T, 2, false>
{
    using Texture<T, 2, false>::Texture;
};
template <class T, access = access::sample>
struct texture2d_array : Texture<T, 2, true>
{
    using Texture<T, 2, true>::Texture;
};
template <class T, access = access::sample>
struct texture3d : Texture<T, 3, false>
{
    using Texture<T, 3, false>::Texture;
};
template <class T, access = access::sample>
struct texturecube : Texture<T, 3, false, true>
{
    using Texture<T, 3, false, true>::Texture;
};
// Depth is the first component, so sample and read return a scalar. Declaring them here hides the
// overloads of the same names in Texture, while sample_compare and the sizes are still inherited.
template <class T, access = access::sample>
struct depth2d : Texture<T, 2, false>
{
    using Base = Texture<T, 2, false>;
    using Base::Base;
    T sample(const sampler& s, const float2& point) const { return Base::sample(s, point).x; }
    T read(const uint2& pixel, uint lod = 0) const { return Base::read(pixel, lod).x; }
};
template <class T, access = access::sample>
struct depthcube : Texture<T, 3, false, true>
{
    using Base = Texture<T, 3, false, true>;
    using Base::Base;
    T sample(const sampler& s, const float3& direction) const { return Base::sample(s, direction).x; }
};

// --- Kernels ---

enum memory_order
{
    // The functions below ignore the order that is asked for. std::atomic_ref uses its default,
    // sequential consistency, which is stronger than relaxed and thus fulfils it.
    memory_order_relaxed
};
enum class mem_flags
{
    mem_none,
    mem_device,
    mem_threadgroup,
    mem_texture
};
// Waits in the same way whatever the flags name.
inline void threadgroup_barrier(mem_flags)
{
    Host::Gpu::WaitForThreadgroup();
}

template <class T>
struct atomic
{
    // A plain value, so that a pointer into a buffer can be used as a pointer to atomics. The
    // functions below make the access atomic through std::atomic_ref; touching the value directly
    // while other threads change it would be a data race.
    T value;
};
using atomic_uint = atomic<uint>;
using atomic_int = atomic<int>;

template <class T>
T atomic_load_explicit(const atomic<T>* place, memory_order)
{
    // std::atomic_ref is made for an object that is not const, hence the cast. Loading does not
    // write.
    return std::atomic_ref(const_cast<T&>(place->value)).load();
}
template <class T>
void atomic_store_explicit(atomic<T>* place, std::type_identity_t<T> value, memory_order)
{
    std::atomic_ref(place->value).store(value);
}
/// Returns what was there before.
template <class T, class Function>
T ChangeAtomic(atomic<T>* place, const Function& function)
{
    const std::atomic_ref value(place->value);
    // If another thread was faster, compare_exchange_weak puts the current value into old and the
    // function runs again on that. It may run several times, so it must have no side effects. When
    // two threads add 1 to 5, one gets 5 back, the other 6, and 7 remains.
    T old = value.load();
    while (!value.compare_exchange_weak(old, function(old)))
        ;
    return old;
}
#define ATOMIC_FUNCTION(name, result)                                                                                  \
    template <class T>                                                                                                 \
    T atomic_fetch_##name##_explicit(atomic<T>* place, std::type_identity_t<T> y, memory_order)                        \
    {                                                                                                                  \
        return ChangeAtomic(place, [=](T x) -> T { return result; });                                                  \
    }
// Unsigned arithmetic wraps, so adding 1 to 0xFFFFFFFF stores 0. The caller gets the old value in
// all cases, also when min or max changes nothing.
ATOMIC_FUNCTION(add, x + y)
ATOMIC_FUNCTION(sub, x - y)
ATOMIC_FUNCTION(min, y < x ? y : x)
ATOMIC_FUNCTION(max, x < y ? y : x)
ATOMIC_FUNCTION(and, x& y)
ATOMIC_FUNCTION(or, x | y)
ATOMIC_FUNCTION(xor, x ^ y)
#undef ATOMIC_FUNCTION
} // namespace metal
