/* Python functions that programs call. A library runs Python; without it no session can be opened: 1661. Where a call
 * fails, more about the error is appended to the text.
 *
 *     uint32_t session; // text: "3.11"
 *     if (!OpenPythonSession(&session, text, path, NULL)) ClosePythonSession(session, 0, NULL);
 */
#ifndef QXRT_PYTHON_H
#define QXRT_PYTHON_H

#include "qxrt/Paths.h"
#include "qxrt/Refnums.h"

/* version: such as "3.10"; interpreter: the path of the Python program; 1665 when it doesn't exist. */
QX_EXPORT MgErr OpenPythonSession(uint32_t* session, LStrHandle version, Path interpreter, LStrHandle* errorText);
/* err: the error of the node before, which is also the result if closing succeeds. 1666 when the session isn't open. */
QX_EXPORT MgErr ClosePythonSession(uint32_t session, MgErr err, LStrHandle* errorText);

/* Convert values to Python objects. type: the index of the value's type. numpy: arrays become those of that package;
 * named: clusters become named tuples, if the settings allow that. */
QX_EXPORT MgErr QXObjectToPyObject(uint32_t session, const void* value, const DSTM* types, uint32_t type, void* object,
                                   LStrHandle* errorText);
QX_EXPORT MgErr QXObjectToPyObjectEx(uint32_t session, const void* value, const DSTM* types, uint32_t type,
                                     void* object, LStrHandle* errorText, uint8_t numpy);
QX_EXPORT MgErr QXObjectToPyObjectEx2(uint32_t session, const void* value, const DSTM* types, uint32_t type,
                                      void* object, LStrHandle* errorText, uint8_t numpy, uint8_t named);
/* Converts an object to a value, and gives it back to the library; typed 0 only gives it back. */
QX_EXPORT MgErr PyObjectToQXObject(uint32_t session, void* value, const DSTM* types, uint32_t type, void* object,
                                   uint8_t typed, MgErr err, LStrHandle* errorText);

/* parameters: null, or a handle with a 32-bit count and, from byte 8 on, as many objects. result may be null;
 * resultType is the type that the caller expects. */
QX_EXPORT MgErr CallPythonFunction(uint32_t session, Path module, LStrHandle function, UHandle parameters,
                                   void** result, const DSTM* types, uint32_t resultType, LStrHandle* errorText);
QX_EXPORT MgErr CallPythonFunctionEx(uint32_t session, Path module, LStrHandle function, UHandle parameters,
                                     void** result, const DSTM* types, uint32_t resultType, uint8_t named,
                                     LStrHandle* errorText);

#endif
