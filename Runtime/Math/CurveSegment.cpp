/*
 * Evaluates the stretch between two keyframes and splits it at a given time without changing its
 * shape. Each component is handled by itself: as a Hermite cubic, or, when the segment is
 * weighted, as a Bezier curve whose parameter must first be solved from the time. Infinite slopes
 * mark steps, and their values are put in after the formula has run. Splitting an unweighted
 * segment yields just a new key, while splitting a weighted one also adjusts the weights of both
 * neighbours.
 */
#include "Runtime/Math/CurveSegment.h"

#include <cmath>
#include <limits>

namespace
{
constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// One component of a segment.
struct Segment
{
    float leftValue, rightValue;
    float leftSlope, rightSlope;
    float leftWeight, rightWeight;
};

// Takes the sides that face the segment: out of the left key, in of the right one. A stored weight
// counts only if its flag is set.
template <class T>
Segment GetSegment(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, int i)
{
    return {GetComponent(left.value, i),
            GetComponent(right.value, i),
            GetComponent(left.outSlope, i),
            GetComponent(right.inSlope, i),
            left.weightedMode & kOutWeighted ? GetComponent(left.outWeight, i) : kDefaultWeight,
            right.weightedMode & kInWeighted ? GetComponent(right.inWeight, i) : kDefaultWeight};
}

// u runs from 0 to 1, so slopes per unit of time are multiplied by dx. An infinite slope gives a
// useless number here, which ApplyStep replaces.
float GetHermiteValue(const Segment& s, float dx, float u)
{
    const float u2 = u * u;
    const float u3 = u2 * u;
    return (2 * u3 - 3 * u2 + 1) * s.leftValue + (u3 - 2 * u2 + u) * (s.leftSlope * dx) +
           (u3 - u2) * (s.rightSlope * dx) + (3 * u2 - 2 * u3) * s.rightValue;
}

// The inner control points lie at the times leftWeight and 1 - rightWeight, so p generally differs
// from u. It is the parameter at which the curve's time is u, and the values are then blended with
// it.
float GetWeightedValue(const Segment& s, float dx, float u)
{
    const float p = SolveBezierParameter(u, s.leftWeight, 1 - s.rightWeight);
    const float q = 1 - p;
    return q * q * q * s.leftValue + 3 * p * q * q * (s.leftValue + s.leftWeight * s.leftSlope * dx) +
           3 * p * p * q * (s.rightValue - s.rightWeight * s.rightSlope * dx) + p * p * p * s.rightValue;
}

// Has to run after the component was computed, since it overwrites the result. Without a step it
// leaves the value alone.
template <class T>
void ApplyStep(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, int i, T& value)
{
    const CurveStep step = GetCurveStep(left, right, i);
    if (step != kNoStep)
        GetComponent(value, i) = GetComponent(step == kHoldLeft ? left.value : right.value, i);
}

bool IsPart(double s)
{
    // NaN fails this too, so a root that does not exist is passed over.
    return s >= 0 && s <= 1;
}
} // namespace

// x(s) = u for the Bezier curve x with the points 0, a1, a2 and 1, by the closed formulas. In double: where the curve
// is nearly quadratic, the cubic's terms are huge and all but cancel.
float SolveBezierParameter(float u, float a1, float a2)
{
    constexpr double kEpsilon = 0.001;
    // The coefficients of x(s) = a·s³ + b·s² + c·s. With a1 = 1/3 and a2 = 2/3, a and b are 0 and
    // c is 1, so the parameter equals u.
    const double a = 3.0 * a1 - 3.0 * a2 + 1;
    const double b = 3.0 * a2 - 6.0 * a1;
    const double c = 3.0 * a1;
    // The nearer end, for when rounding puts the solution just outside 0 to 1.
    const float otherwise = u < 0.5F ? 0.0F : 1.0F;
    if (std::abs(a) > kEpsilon)
    {
        // Shifting s by p removes the square term. The sign of the discriminant then tells one
        // real solution from three.
        const double p = -b / (3 * a);
        const double r = c / (3 * a);
        const double q = p * p * p + (3 * a * u + b * c) / (6 * a * a);
        const double rp = r - p * p;
        const double discriminant = q * q + rp * rp * rp;
        if (discriminant >= 0)
        {
            const double root = std::sqrt(discriminant);
            const double s = std::cbrt(q + root) + std::cbrt(q - root) + p;
            return IsPart(s) ? float(s) : otherwise;
        }
        // Three solutions
        constexpr double kThirdOfATurn = 2.0943951023931953;
        const double angle = std::atan2(std::sqrt(-discriminant), q) / 3;
        // The three solutions lie a third of a turn apart on the cosine; the first one within 0 to
        // 1 is taken.
        const double amount = 2 * std::cbrt(std::sqrt(q * q - discriminant));
        for (const double turn : {0.0, kThirdOfATurn, -kThirdOfATurn})
            if (const double s = amount * std::cos(angle + turn) + p; IsPart(s))
                return float(s);
        return otherwise;
    }
    if (std::abs(b) > kEpsilon)
    {
        const double root = std::sqrt(c * c + 4 * b * u);
        for (const double s : {(-c - root) / (2 * b), (root - c) / (2 * b)})
            if (IsPart(s))
                return float(s);
        return otherwise;
    }
    return std::abs(c) > kEpsilon ? float(u / c) : 0;
}

template <class T>
T SegmentValue(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, float time)
{
    const float dx = right.time - left.time;
    // Keys at the same time give u = 0, and so the left value unless there is a step. The time is
    // not clamped: outside the segment the Hermite formula runs on beyond the keys.
    const float u = dx == 0 ? 0 : (time - left.time) / dx;
    const bool isWeighted = IsWeightedSegment(left, right);
    T value;
    for (int i = 0; i < kComponentCount<T>; ++i)
    {
        const Segment segment = GetSegment(left, right, i);
        if (isWeighted)
            GetComponent(value, i) = dx == 0 ? segment.leftValue : GetWeightedValue(segment, dx, u);
        else
            GetComponent(value, i) = GetHermiteValue(segment, dx, u);
        ApplyStep(left, right, i, value);
    }
    return value;
}

// The new key gets the curve's own value and slope at the cut. A cubic is fixed by these at both
// ends, so the two halves follow the old curve and the neighbours stay unchanged.
template <class T>
KeyframeTpl<T> SplitHermiteSegment(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, float time)
{
    const float dx = right.time - left.time;
    const float u = (time - left.time) / dx;
    KeyframeTpl<T> key(time, left.value);
    for (int i = 0; i < kComponentCount<T>; ++i)
    {
        const Segment s = GetSegment(left, right, i);
        // The new key starts with the left value, so a flat component or a time before the segment
        // needs nothing more. The small margin lets rounding errors at the ends pass.
        if ((s.leftValue == s.rightValue && s.leftSlope == 0 && s.rightSlope == 0) || u < -0.00001F)
            continue;
        if (u > 1.00001F)
        {
            GetComponent(key.value, i) = s.rightValue;
            continue;
        }
        // Stays in use when the segment is too short to divide by its length.
        float slope = 5729578;
        if (dx > 1.7453293e-7F)
            slope = (s.leftValue * (6 * u * u - 6 * u) + s.rightValue * (6 * u - 6 * u * u) +
                     (3 * u * u - 2 * u) * dx * s.rightSlope + (3 * u * u - 4 * u + 1) * dx * s.leftSlope) /
                    dx;
        // An infinite slope passes to the new key, so that both halves still step. Plus infinity
        // wins if the ends differ.
        if (s.leftSlope == kInfinity || s.rightSlope == kInfinity)
            slope = kInfinity;
        else if (s.leftSlope == -kInfinity || s.rightSlope == -kInfinity)
            slope = -kInfinity;
        GetComponent(key.value, i) = GetHermiteValue(s, dx, u);
        GetComponent(key.inSlope, i) = GetComponent(key.outSlope, i) = slope;
        ApplyStep(left, right, i, key.value);
    }
    return key;
}

// Changes the two keys as well: cutting a Bezier curve shortens its handles, so the left key's out
// weight and the right key's in weight are replaced. For a time outside the segment, or a flat
// segment, both keys stay as they are.
template <class T>
KeyframeTpl<T> SplitWeightedSegment(KeyframeTpl<T>& left, KeyframeTpl<T>& right, float time)
{
    const float dx = right.time - left.time;
    const float u = (time - left.time) / dx;
    KeyframeTpl<T> key(time, left.value);
    if (u < -0.00001F)
        return key;
    if (u > 1.00001F)
        return KeyframeTpl<T>(time, right.value);

    if (left.value == right.value && left.outSlope == MakeSplat<T>(0) && right.inSlope == MakeSplat<T>(0))
    {
        key = left;
        key.time = time;
        key.inSlope = MakeSplat<T>(0); // the left key's belongs to the segment before it
        return key;
    }

    // The loop reads the old segment from these copies while it writes new weights into the keys
    // themselves.
    const KeyframeTpl<T> oldLeft = left;
    const KeyframeTpl<T> oldRight = right;
    if (!(left.weightedMode & kOutWeighted))
        left.outWeight = MakeSplat<T>(kDefaultWeight);
    if (!(right.weightedMode & kInWeighted))
        right.inWeight = MakeSplat<T>(kDefaultWeight);
    left.weightedMode |= kOutWeighted;
    right.weightedMode |= kInWeighted;
    key.weightedMode = kBothWeighted;

    for (int i = 0; i < kComponentCount<T>; ++i)
    {
        const Segment s = GetSegment(oldLeft, oldRight, i);
        float& inWeight = GetComponent(key.inWeight, i);
        float& outWeight = GetComponent(key.outWeight, i);
        float& leftWeight = GetComponent(left.outWeight, i);
        float& rightWeight = GetComponent(right.inWeight, i);
        if (std::isinf(s.leftSlope) || std::isinf(s.rightSlope))
        {
            const bool holdsLeft = s.leftSlope == kInfinity || s.rightSlope == kInfinity;
            GetComponent(key.inSlope, i) = GetComponent(key.outSlope, i) = holdsLeft ? kInfinity : -kInfinity;
            // A stepping component has no handles to divide, so its weights become 0 and the
            // infinite slope alone carries its shape.
            inWeight = outWeight = leftWeight = rightWeight = 0;
            ApplyStep(oldLeft, oldRight, i, key.value);
            continue;
        }
        // De Casteljau's steps, with the values and with their times.
        const float p = SolveBezierParameter(u, s.leftWeight, 1 - s.rightWeight);
        const auto mix = [p](float from, float to) { return (1 - p) * from + p * to; };
        // The four control points, as values and as times in fractions of the segment. Mixing
        // neighbours by p three times over gives the point at the cut, and the intermediate
        // results are the control points of the two halves.
        const float values[] = {s.leftValue, s.leftValue + s.leftWeight * s.leftSlope * dx,
                                s.rightValue - s.rightWeight * s.rightSlope * dx, s.rightValue};
        const float times[] = {0, s.leftWeight, 1 - s.rightWeight, 1};
        const float middleValue = mix(values[1], values[2]);
        const float middleTime = mix(times[1], times[2]);
        const float inValue = mix(mix(values[0], values[1]), middleValue);
        const float outValue = mix(middleValue, mix(values[2], values[3]));
        const float inTime = mix(mix(times[0], times[1]), middleTime);
        const float outTime = mix(middleTime, mix(times[2], times[3]));

        GetComponent(key.value, i) = mix(inValue, outValue);
        // The cut lies on the line between its two handles, so that line's slope serves both
        // sides. The times are fractions, hence the further division by dx.
        GetComponent(key.inSlope, i) = GetComponent(key.outSlope, i) = (outValue - inValue) / (outTime - inTime) / dx;
        // Weights are fractions of their own half, which is u long on the left and 1 - u on the
        // right. With weights of 1/3 and p = 0.5, inTime is 1/3 and u is 0.5, so inWeight is 1/3
        // again.
        inWeight = (u - inTime) / u;
        outWeight = (outTime - u) / (1 - u);
        leftWeight = mix(times[0], times[1]) / u;
        rightWeight = (1 - mix(times[2], times[3])) / (1 - u);
        ApplyStep(oldLeft, oldRight, i, key.value);
    }
    return key;
}

// The template bodies are in this source file, so using them elsewhere with a further key type
// needs an instantiation here.
#define INSTANTIATE(T)                                                                                                 \
    template T SegmentValue(const KeyframeTpl<T>&, const KeyframeTpl<T>&, float);                                      \
    template KeyframeTpl<T> SplitHermiteSegment(const KeyframeTpl<T>&, const KeyframeTpl<T>&, float);                  \
    template KeyframeTpl<T> SplitWeightedSegment(KeyframeTpl<T>&, KeyframeTpl<T>&, float);
INSTANTIATE(float)
INSTANTIATE(Vector3f)
INSTANTIATE(Quaternionf)
