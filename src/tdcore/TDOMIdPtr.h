// References to object-manager ids: what a refnum's type says about the class of object that its values refer to.
#pragma once
#include "tdcore/TDKinds.h"
#include "tdcore/TDRefCounted.h"

// Null or an id. What can be asked of an id stands in TDOMIdImp.h.
using TDOMIdImpPtr = TDCountedRef<TDOMIdImp>;

// References that know the id's class: null when the id is of another one. T::IsKind tells.
template <class T>
class TDOMIdRead : public TDOMIdImpPtr {
public:
    TDOMIdRead() = default;
    explicit TDOMIdRead(const TDOMIdImpPtr& source)
        : TDOMIdImpPtr(source && T::IsKind(*source) ? source.Get() : nullptr) {}
    const T* Get() const { return static_cast<const T*>(m_object); }
    const T* operator->() const { return Get(); }
    const T& operator*() const { return *Get(); }
    static TDOMIdRead Unchecked(TDOMIdImp* object) {
        TDOMIdRead reference;
        reference.Assign(object);
        return reference;
    }
};

template <class T>
class TDOMIdWrite : public TDOMIdImpPtr {  // null for the shared copy of an id as well
public:
    TDOMIdWrite() = default;
    explicit TDOMIdWrite(const TDOMIdImpPtr& source)
        : TDOMIdImpPtr(source && T::IsWritable(*source) && T::IsKind(*source) ? source.Get() : nullptr) {}
    T* Get() const { return static_cast<T*>(m_object); }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    operator TDOMIdRead<T>() const { return TDOMIdRead<T>::Unchecked(m_object); }
    static TDOMIdWrite Unchecked(TDOMIdImp* object) {
        TDOMIdWrite reference;
        reference.Assign(object);
        return reference;
    }
};
