#pragma once

#include "Modules/Animation/Data/OffsetPtr.h"

// The curves of an animation as playing needs them: numbers over time, each in one of three stores. Curves are counted
// through all three: those of the stream first, then the dense and the constant ones. See ClipEvaluation.h.

/// Curves with keys of their own: a stream of frames {time, number of keys, keys {curve, 4 coefficients}}, in the order
/// of time. A key gives its curve from then on, as a polynomial of the time since. The last frame has no keys and lies
/// beyond all time.
struct StreamedClip
{
    static const char* GetTypeString() { return "StreamedClip"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(data, "data");
        transfer.Transfer(curveCount, "curveCount");
    }

    BlobArray<uint32_t> data;
    uint32_t curveCount = 0;
};

/// Curves that are sampled at equal steps, frame by frame.
struct DenseClip
{
    static const char* GetTypeString() { return "DenseClip"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_FrameCount, "m_FrameCount");
        transfer.Transfer(m_CurveCount, "m_CurveCount");
        transfer.Transfer(m_SampleRate, "m_SampleRate");
        transfer.Transfer(m_BeginTime, "m_BeginTime");
        transfer.Transfer(m_SampleArray, "m_SampleArray");
    }

    int32_t m_FrameCount = 0;
    uint32_t m_CurveCount = 0;
    float m_SampleRate = 0; ///< frames a second
    float m_BeginTime = 0;
    BlobArray<float> m_SampleArray; ///< those of the first frame, then those of the next
};

/// Curves that never change.
struct ConstantClip
{
    static const char* GetTypeString() { return "ConstantClip"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(data, "data");
    }

    BlobArray<float> data;
};

struct Clip
{
    static const char* GetTypeString() { return "Clip"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StreamedClip, "m_StreamedClip");
        transfer.Transfer(m_DenseClip, "m_DenseClip");
        transfer.Transfer(m_ConstantClip, "m_ConstantClip");
    }

    uint32_t GetCurveCount() const
    {
        return m_StreamedClip.curveCount + m_DenseClip.m_CurveCount + m_ConstantClip.data.size();
    }

    StreamedClip m_StreamedClip;
    DenseClip m_DenseClip;
    ConstantClip m_ConstantClip;
};
