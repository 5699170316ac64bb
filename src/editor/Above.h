// What the application asks those parts that work for other machines, while it waits and before it ends.
#pragma once

bool IsRequestUnderWay();  // a request that changes projects or opens something. For the UI thread

bool ServesOtherMachines();  // by web pages, panels or web services, now or soon. Any thread
